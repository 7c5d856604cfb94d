/*
 * Covers two features that meet in the agent: skills kept as Markdown files under the home folder,
 * and Word documents made from Markdown. Skills are saved, listed and deleted directly or through
 * their tools, and the results are compared with the files on disk. For documents a scripted model
 * calls create_document within a run, and the file is then read back as raw XML parts, through the
 * program's own text extraction and once through LibreOffice. Each test gets its own home, so
 * nothing carries over.
 */
#include "agent/tools/files/create_document.h"
#include "agent/tools/skill_tools.h"
#include "base/process.h"
#include "base/text.h"
#include "base/zip_archive.h"
#include "support/agent_at_work.h"
#include "support/tool_calls.h"
#include "workspace/documents/documents.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <fcntl.h>

namespace zizo {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

// The members depend on their order: home must exist before skills and skills_dir, which are
// initialised from it. The tools come from the ToolCalls base and are filled in the constructor
// body, when skills is ready.
class TheSkills : public testing::Test, protected ToolCalls {
protected:
    TheSkills() { add_skill_tools(tools, skills); }
    // ASSERT_TRUE leaves only this helper on failure; the test itself runs on. Files may be put
    // into folders that do not exist yet.
    void put(const char* file, std::string_view text) { ASSERT_TRUE(replace_file(skills_dir / file, text)); }
    // Flattens each user skill to name|description|body, so one matcher can check fields, order
    // and number together. The body comes without its front matter.
    std::vector<std::string> own() const {
        std::vector<std::string> lines;
        for (const Skill& skill : skills.list_skills())
            if (skill.user) lines.push_back(skill.name + "|" + skill.description + "|" + skill.body);
        return lines;
    }

    TestHome home;
    Skills skills{home.path()};
    const fs::path skills_dir = home / "skills";
    // At 25 characters this is long enough to be saved; 19 are refused as too short.
    const std::string steps = "1. Sum up the week's work";
};

TEST_F(TheSkills, AreSavedAndLoadedInOneRun) {
    EXPECT_EQ(skills.list_skills().size(), 18u);
    EXPECT_THAT(call("use_skill", {{"name", " Word-Document "}}).text,
                StartsWith("[SKILL: word-document]\n1. Gather"));
    // The name becomes the folder name: " My Weekly_Report!! " is trimmed and put in lower case,
    // blank and underscore turn into dashes, and the exclamation marks go. In the description the
    // line break becomes a blank and double quotes become single ones, which keeps the quoted
    // front matter line whole.
    EXPECT_THAT(call("create_skill",
                     {{"name", " My Weekly_Report!! "}, {"description", "On\n\"Fridays\""}, {"steps", steps}})
                    .text,
                StartsWith("Saved skill \"my-weekly-report\"."));
    EXPECT_EQ(read_file(home / "skills/my-weekly-report/SKILL.md"),
              "---\nname: my-weekly-report\ndescription: \"On 'Fridays'\"\n---\n" + steps + "\n");
    EXPECT_EQ(call("use_skill", {{"name", "my-weekly-report"}}).text,
              "[SKILL: my-weekly-report (user)]\n" + steps);
    EXPECT_THAT(call("use_skill", {{"name", "x"}}).text,
                StartsWith("error: No skill named \"x\". Available: word-document, "));
}

TEST_F(TheSkills, ThatAreOfNoUseAreRefused) {
    // Each row holds name, description, steps and a piece of the refusal. "!!!" has nothing left
    // once unusable characters are gone, and "Word Document" collides with a built-in only after
    // it has become "word-document".
    const std::array<std::string, 4> cases[] = {{"!!!", "when", steps, "needs a name"},
                                                {"Word Document", "when", steps, "is a built-in skill"},
                                                {"a", "when", std::string(19, 'a'), "too short"},
                                                {"a", "when", std::string(12'001, 'a'), "longer than"},
                                                {"a", " ", steps, "one-line description"}};
    for (const auto& [name, description, body, refusal] : cases)
        EXPECT_THAT(skills.save_skill(name, description, body).error().sentence, HasSubstr(refusal));
    // A refusal comes before anything is written, so not even the folder appears.
    EXPECT_FALSE(is_there(home / "skills"));
}

TEST_F(TheSkills, WrittenByHandAreListedAndCanBeDeletedByTheirListedName) {
    // The byte order mark, the CRLF line ends and the quotes must not reach the listed fields. The
    // name in the front matter wins over the folder name.
    put("My-Skill/SKILL.md", "\uFEFF---\r\nname: \"Über\"\r\ndescription: mine\r\n---\r\nDo it\r\n");
    // With no description given, the first line of the body stands in: "Push".
    put("git.md", "---\nname: git-workflow\n---\nPush\nthen pull");
    // Front matter that is never closed counts as body, so the name falls back to the file's stem
    // and the description to the first line, "---".
    put("open.md", "---\nname: never closed");
    // This file and the two after it must not be listed: the ending is matched by case, a skill
    // without a body is left out, and so is a file that is not valid UTF-8.
    put("notes.MD", "ignored");
    put("empty/SKILL.md", "---\nname: empty\n---\n");
    put("binary.md", "\xFF");
    // The blank turns into a dash at place 48, where the name gets cut. The test goes on with the
    // name that save_skill returns, since that is the one to list and delete by.
    const std::string cut_after_a_dash =
        skills.save_skill(std::string(47, 'z') + " b", "when", steps).value();
    EXPECT_THAT(own(),
                testing::ElementsAre("Über|mine|Do it", "git-workflow|Push|Push\nthen pull",
                                     "open|---|---\nname: never closed", StartsWith(cut_after_a_dash)));
    EXPECT_EQ(skills.list_skills().size(), 17u + 4);

    // Deletion has to go through the listed names, as "Über" lies in the folder My-Skill and
    // git-workflow in git.md. "OPEN" shows that case does not matter.
    for (const std::string& name :
         {std::string("Über"), std::string("git-workflow"), std::string("OPEN"), cut_after_a_dash})
        EXPECT_TRUE(skills.skill_delete(name)) << name;
    EXPECT_THAT(own(), testing::IsEmpty());
    EXPECT_EQ(skills.skill_delete("git-workflow").error().sentence, "No user skill named \"git-workflow\".");
    EXPECT_EQ(skills.skill_delete("..").error().sentence, "bad skill name");
}

TEST_F(TheSkills, AreDescribedInOneLineHoweverTheirFileWrapsIt) {
    // These are the YAML forms of a value: folded, literal, plain over several lines, and
    // single-quoted with '' for one quote. The empty block in the last row stays an empty
    // description; the body's first line stands in only when the key is missing.
    const std::pair<const char*, const char*> cases[] = {
        {">-\n  When a bill\n  has come", "When a bill has come"},
        {"|\n  When a bill\n\n  has come\n", "When a bill has come"},
        {"When a bill\n  has come", "When a bill has come"},
        {"'When it''s a bill'", "When it's a bill"},
        {">", ""},
    };
    for (const auto& [written, description] : cases) {
        // The name follows the description, so reading too far into a wrapped value would lose it
        // and list the skill as "a".
        put("a.md", fmt::format("---\ndescription: {}\nname: bills\n---\nPay", written));
        EXPECT_THAT(own(), testing::ElementsAre(fmt::format("bills|{}|Pay", description))) << written;
    }
}

TEST_F(TheSkills, WrittenByHandCanBeEditedAndRenamedAndKeepWhatLiesBesideThem) {
    put("my-skill/SKILL.md", "---\nname: My Skill\n---\nOld");
    put("notes.md", "Old");
    put("report/SKILL.md", "Old");
    put("report/sums.py", "print(1)");
    put("short/SKILL.md", "Old");
    // The fourth argument names the skill being edited, as it was listed. Without it, as for
    // "notes", a skill of the same name is replaced, even if it lay in a single file.
    EXPECT_TRUE(skills.save_skill("My Skill", "new", steps, "My Skill"));
    EXPECT_TRUE(skills.save_skill("notes", "new", steps));
    EXPECT_TRUE(skills.save_skill("weekly", "new", steps, "report"));
    EXPECT_TRUE(skills.save_skill("wordy", "new", steps, "short"));

    // Exactly four entries: a renamed skill must not stay listed under its old name, although the
    // report folder remains for the sake of sums.py. The folder "short" held nothing else and
    // goes.
    EXPECT_THAT(own(), testing::ElementsAre(StartsWith("my-skill|new|"), StartsWith("notes|new|"),
                                            StartsWith("weekly|new|"), StartsWith("wordy|new|")));
    EXPECT_TRUE(is_there(skills_dir / "report/sums.py"));
    EXPECT_FALSE(is_there(skills_dir / "short"));
}

class AWordDocument : public testing::Test {
protected:
    AWordDocument() { add_document_tool(agent.tools); }
    Json create(std::string_view path, std::string_view markdown) {
        // Results travel in the request after the one that was answered with the call. On a fresh
        // agent the call answers request 0, so its result is in request 1.
        const std::size_t step = agent.model.requests().size() + 1;
        agent.model.calls("create_document", {{"path", path}, {"markdown", markdown}})
            .says("Here.")
            .says("Here.")
            .says("Here.");
        agent.run("A letter");
        return agent.model.results_in(step).at(0);
    }
    std::string part(const char* name) const {
        return ZipArchive::open(Descriptor(::open(file.c_str(), O_RDONLY | O_CLOEXEC)))
            ->read(name, 1 << 20)
            .value();
    }

    HurriedClock clock;
    AgentAtWork agent{clock};
    // The tests name this path without .docx, or with .txt, and the tool settles on this ending. A
    // test that creates another name cannot use part().
    const fs::path file = agent.home / "new" / "letter.docx";
};

TEST_F(AWordDocument, OfARunIsOpenedByLibreOfficeAndByOurReader) {
    // Mixes what the converter must tell apart: control characters that XML does not allow, a
    // nested item, a list starting at 12, a date that looks like an item, and a "#" inside a code
    // block.
    const Json result = create(
        "~/new/letter.txt",
        "# Q&A <1>\n\nA **bold** `x*y` snake_case\x01\x1B.\n  - inner\n12. twelve\n5. Mai 2027\n> said\n"
        "| A | B |\n|---|:-:|\n| 1 | 2 |\n```\n# code\n```\n---\n");
    EXPECT_THAT(result.value("result", ""), StartsWith("Created Word document " + file.string()));
    EXPECT_THAT(agent.model.requests()[0].dump(), HasSubstr("- word-document: Write a polished"));
    EXPECT_THAT(extract_document_text(file).value(),
                AllOf(HasSubstr("Q&A <1>"), HasSubstr("x*y"), HasSubstr("twelve")));
    EXPECT_THAT(part("word/document.xml"),
                AllOf(HasSubstr(R"(<w:pStyle w:val="Title"/>)"), HasSubstr(R"(<w:ind w:left="780")"),
                      HasSubstr(R"(<w:b/></w:rPr><w:t xml:space="preserve">bold<)")));
    // The sizes pin parts that do not depend on the text. Whoever changes the styles or
    // relationships on purpose has to update the number here.
    for (const auto& [name, size] : {std::pair{"[Content_Types].xml", 556u},
                                     {"_rels/.rels", 297u},
                                     {"word/_rels/document.xml.rels", 282u},
                                     {"word/styles.xml", 1919u}})
        EXPECT_EQ(part(name).size(), size) << name;

    // Needs soffice on the machine. The UTF-8 locale lets the bullet character come through in the
    // output.
    const auto office =
        run_process({{"env", "LC_ALL=C.UTF-8", "soffice", "--headless", "--cat", file}}, {.limit = 180s});
    EXPECT_THAT(office.value().output.text(),
                HasSubstr("Q&A <1>\nA bold x*y snake_case.\n•\tinner\n12.\ttwelve\n5. Mai 2027\nsaid\n"));
    EXPECT_THAT(office->output.text(), HasSubstr("# code"));
}

TEST_F(AWordDocument, TellsAnItemOfAListFromADate) {
    // All three lines have the shape number, word, year, so shape alone cannot decide. 1 and 2
    // count on from each other and get a tab after the number; 5 stands by itself and stays plain
    // text.
    create("~/new/letter", "1. Budget 2027\n\n2. Staff 2027\n\nOakfield\n\n5. Mai 2027\n\nHello");
    EXPECT_THAT(part("word/document.xml"),
                AllOf(HasSubstr(">1.\t<"), HasSubstr(">2.\t<"), HasSubstr(">5. Mai 2027<")));
}

TEST_F(AWordDocument, BeginsAtTheRightWhereItsLanguageDoes) {
    create(
        "~/new/letter",
        "# تقرير\n\nنسخة Windows 11 **جديدة**:\n\nDear Sir.\n\n2026/05/12\n\n|السعر|kWh|\n|---|---|\n|5|6|");
    const auto run = [](std::string_view looks, std::string_view text) {
        return fmt::format(R"(<w:r>{}<w:t xml:space="preserve">{}</w:t></w:r>)", looks, text);
    };
    // For right-to-left runs Word takes weight and size from bCs and szCs, not from b and sz.
    // Sizes are in half points, so 48 means 24 pt.
    const std::string rtl = "<w:rPr><w:rtl/></w:rPr>",
                      title = R"(<w:rPr><w:bCs/><w:szCs w:val="48"/><w:rtl/></w:rPr>)",
                      bold = "<w:rPr><w:b/><w:bCs/><w:rtl/></w:rPr>";
    // Direction is set per paragraph and per run: "Windows 11" keeps its digits in the
    // left-to-right run, and "Dear Sir." gets no paragraph properties at all. The date has no
    // letters to go by and is still set right to left, even after an English paragraph. bidiVisual
    // lets the table's columns start at the right.
    EXPECT_THAT(part("word/document.xml"),
                AllOf(HasSubstr(R"(<w:pStyle w:val="Title"/><w:bidi/></w:pPr>)" + run(title, "تقرير")),
                      HasSubstr("<w:bidi/></w:pPr>" + run(rtl, "نسخة ") + run("", "Windows 11") +
                                run(rtl, " ") + run(bold, "جديدة") + run(rtl, ":")),
                      HasSubstr("<w:p>" + run("", "Dear Sir.")),
                      HasSubstr("<w:bidi/></w:pPr>" + run(rtl, "2026/05/12")), HasSubstr("<w:bidiVisual/>")));
}

TEST_F(AWordDocument, LosesNoCharacterThatIsNoMark) {
    const std::pair<std::string, std::string> lines[] = {
        {"Place, date: ____________ Signature: ____", "Place, date: ____________ Signature: ____"},
        {"(____) or (____)", "(____) or (____)"},
        {"2 * 3 m, 2*3*4 m and 5 ** 2", "2 * 3 m, 2*3*4 m and 5 ** 2"},
        {"Tea* is **cheap**.", "Tea* is cheap."},
        {"***All*** of _it_ and *some **more***", "All of it and some more"},
        {"**Price: 5 €* without tax**", "Price: 5 €* without tax"},
        {"my_own_file and __init__.py", "my_own_file and __init__.py"},
        {"Only `one", "Only `one"},
        {"A full ``c ` d``", "A full c ` d"},
        {"```all in one line```", "all in one line"},
        {"| A* | - |\n|---|---|\n| - | - |", "| A* | - |\n| - | - |"},
    };
    std::string markdown, text;
    // The cases share one document, so a mark left open, as in "Only `one", must not pair with one
    // in a later paragraph. The two rules appended at the end must leave no text.
    for (const auto& [written, read] : lines) {
        markdown += written + "\n\n";
        text += read + "\n";
    }
    create("~/new/letter", markdown + "---\n***\nThe end");
    EXPECT_EQ(extract_document_text(file).value(), text + "The end\n");
}

TEST_F(AWordDocument, KeepsEachCellInItsColumn) {
    // The first heading cell is empty and still needs its own cell with a paragraph; otherwise
    // 2025 would slide over "Tea".
    create("~/new/letter", "||2025|\n|-|-|\n|Tea|3|");
    EXPECT_THAT(part("word/document.xml"), testing::ContainsRegex("<w:p></w:p></w:tc><w:tc>.*2025"));
}

TEST_F(AWordDocument, TakesTheNameOfNoOther) {
    ToolCalls run;
    add_document_tool(run.tools);
    // To a path library ".2026" looks like an ending. Replacing it would turn both names into
    // "Meeting 12.03.docx", and "Coffee" would overwrite "Tea".
    for (const auto& [name, text] :
         {std::pair("new/Meeting 12.03.2026", "Tea"), {"new/Meeting 12.03.2027", "Coffee"}})
        run.call("create_document", {{"path", agent.home / name}, {"markdown", text}});
    EXPECT_THAT(extract_document_text(agent.home / "new/Meeting 12.03.2026.docx").value(), HasSubstr("Tea"));
}

TEST_F(AWordDocument, GetsPastNoDenyRuleByItsEnding) {
    // The path the model gives does not match *.docx, so the rule has to be checked against the
    // final name.
    ASSERT_TRUE(agent.guard_settings.guard_set({.deny = {"*.docx"}}));
    EXPECT_THAT(create("~/new/letter", "Hello").value("error", ""), HasSubstr("deny rule"));
    EXPECT_FALSE(is_there(file));
}

} // namespace
} // namespace zizo
