// Adds up what the test runners reported in a folder: NAME.json by each, and NAME.failed where one has not ended well.
import { readdirSync, readFileSync } from "node:fs";
import { basename, extname, join } from "node:path";

const folder = process.argv[2];
const files = readdirSync(folder);
let passed = 0;
const failed = [];

for (const name of new Set(files.map((file) => basename(file, extname(file))))) {
    const before = failed.length;
    for (const test of testsOf(join(folder, `${name}.json`))) {
        if (test.result === "passed") ++passed;
        if (test.result === "failed") failed.push(test.name);
    }
    if (files.includes(`${name}.failed`) && failed.length === before) failed.push(`${name} did not come to its end`);
}
for (const name of failed) console.log(`failed: ${name}`);
console.log(`${passed} passed, ${failed.length} failed`);
process.exit(failed.length > 0 ? 1 : 0);

function testsOf(path) {
    let report;
    try {
        report = JSON.parse(readFileSync(path, "utf8"));
    } catch {
        return []; // it died before it could write
    }
    if (report.testResults)
        return report.testResults.flatMap((file) =>
            file.assertionResults.map((test) => ({ name: test.fullName, result: test.status })),
        );
    return report.testsuites.flatMap((suite) =>
        suite.testsuite
            .filter((test) => test.status === "RUN" && test.result === "COMPLETED")
            .map((test) => ({ name: `${suite.name}.${test.name}`, result: test.failures ? "failed" : "passed" })),
    );
}
