import { useEffect, useState } from "react";

import { invoke } from "../../../native/shell";
import { tellFailure } from "../../../ui/notices";
import type { SettingRow } from "../../../ui/setting";

export function useAbout(): readonly SettingRow[] {
    const [version, setVersion] = useState("");
    useEffect(() => void invoke("plugin:app|version").then(setVersion, tellFailure), []);
    return [{ name: "Version", control: <output>{version}</output> }];
}
