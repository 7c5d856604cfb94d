# cmake -D FOLDER=frontend/dist -D OUTPUT=pages.S -P embed_pages.cmake
# Writes an assembler file that carries every file below FOLDER, for pages.cpp to find. It is left alone while the files
# are the same, so that nothing is built again.
file(GLOB_RECURSE files RELATIVE ${FOLDER} ${FOLDER}/*)
list(SORT files COMPARE STRING)

set(table "")
set(data "")
set(count 0)
foreach(file IN LISTS files)
    file(SHA256 ${FOLDER}/${file} hash)
    string(APPEND table ".balign 8\n.8byte path_${count}, data_${count}, end_${count} - data_${count}\n")
    string(APPEND data "path_${count}: .asciz \"/${file}\"\n"
                       "data_${count}: .incbin \"${FOLDER}/${file}\" # ${hash}\nend_${count}:\n")
    math(EXPR count "${count} + 1")
endforeach()

file(CONFIGURE OUTPUT ${OUTPUT} @ONLY CONTENT [[
.section .data.rel.ro, "aw"
.balign 8
.global zizo_pages
zizo_pages:
@table@
.section .rodata
.balign 8
.global zizo_page_count
zizo_page_count: .8byte @count@
@data@
.section .note.GNU-stack, "", %progbits
]])
