import "./search.css";

import { Search } from "lucide-react";

import { classes } from "../../../ui/classes";
import { search } from "./place";

// Stands in the side bar, and over the page when the side bar is folded.
export function SearchSettings({ className }: { className: string }) {
    return (
        <label className={classes("search-settings", className)}>
            <Search />
            <input
                type="search"
                aria-label="Search settings"
                placeholder="Search settings"
                spellCheck={false}
                value={search.use()}
                onChange={(event) => search.set(event.currentTarget.value)}
            />
        </label>
    );
}
