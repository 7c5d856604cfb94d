import {
    File,
    FileAudio,
    FileCode,
    FileImage,
    FileSpreadsheet,
    FileText,
    FileVideo,
    Folder,
    FolderOpen,
} from "lucide-react";

const icons = [
    [/\.(png|jpe?g|gif|webp|bmp|ico|svg|avif)$/i, FileImage],
    [/\.(pdf|doc[xm]|dot[xm]|ppt[xm]|ppsx|potx|odt|txt|md)$/i, FileText],
    [/\.(xls[xmb]?|xla|ods|csv)$/i, FileSpreadsheet],
    [/\.(mp3|wav|og[ga]|m4a|flac|aac|opus|weba)$/i, FileAudio],
    [/\.(mp4|webm|mov|mkv|m4v|ogv)$/i, FileVideo],
    [/\.([jt]sx?|py|rs|go|c|cpp|h|java|rb|sh|css|html|json|ya?ml|toml|sql)$/i, FileCode],
] as const;

export function FileIcon({ name, folder, open }: { name: string; folder: boolean; open?: boolean }) {
    const Icon = folder
        ? open
            ? FolderOpen
            : Folder
        : (icons.find(([names]) => names.test(name))?.[1] ?? File);
    return <Icon className="small" />;
}
