import { Fragment } from "react";

import { Setting } from "../../../ui/setting";
import { search, section } from "./place";
import { SearchSettings } from "./search";
import { type Section, sections } from "./sections";

function Rows({ of, searched }: { of: Section; searched?: string }) {
    const rows = of.useRows();
    if (searched === undefined)
        return (
            <>
                <h1>{of.name}</h1>
                <p>{of.about}</p>
                <div className="settings">
                    {rows.map((row) => (
                        <Fragment key={row.name}>
                            {row.group && <h2>{row.group}</h2>}
                            <Setting {...row} />
                        </Fragment>
                    ))}
                </div>
                {of.More && <of.More />}
            </>
        );
    const words = searched.toLowerCase().split(/[\s-]+/);
    const found = rows.filter((row) => {
        const text = [of.name, row.name, row.alsoCalled, row.why].join(" ").toLowerCase();
        return words.every((word) => text.includes(word));
    });
    if (found.length === 0) return null;
    return (
        <section>
            <h2>{of.name}</h2>
            {found.map((row) => (
                <Setting key={row.name} {...row} />
            ))}
        </section>
    );
}

export default function SettingsPage() {
    const searched = search.use().trim();
    const current = section.use();
    return (
        <div className="scroll page-scroll">
            <div className="measure page">
                <SearchSettings className="field" />
                {searched ? (
                    <>
                        <h1>Found for “{searched}”</h1>
                        <div className="found">
                            {sections.map((each) => (
                                <Rows key={each.id} of={each} searched={searched} />
                            ))}
                        </div>
                        <p className="nothing">No setting has this in its name or explanation.</p>
                    </>
                ) : (
                    sections
                        .filter(({ id }) => id === current)
                        .map((each) => <Rows key={each.id} of={each} />)
                )}
            </div>
        </div>
    );
}
