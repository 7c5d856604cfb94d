// Adds up what the test runners reported in a folder: NAME.json by each, and NAME.failed where one has not ended well.
// NAME.desktop lists its tests that used a desktop, and NAME.unsteady those that passed when they were repeated.
// With --failed-on-a-desktop it lists only what may be repeated, as "NAME TEST".
import { readdirSync, readFileSync } from "node:fs";
import { basename, extname, join } from "node:path";

const folder = process.argv[2];
const files = readdirSync(folder);
let passed = 0;
const failed = [];
const unsteady = [];
const repeatable = [];

for (const name of new Set(files.map((file) => basename(file, extname(file))))) {
    const tests = testsOf(join(folder, `${name}.json`));
    const failures = tests.filter((test) => test.result === "failed").map((test) => test.name);
    passed += tests.filter((test) => test.result === "passed").length;
    for (const test of failures) {
        (linesOf(`${name}.unsteady`).includes(test) ? unsteady : failed).push(test);
        if (linesOf(`${name}.desktop`).includes(test)) repeatable.push(`${name} ${test}`);
    }
    if (files.includes(`${name}.failed`) && failures.length === 0) failed.push(`${name} did not end well`);
}

if (process.argv[3] === "--failed-on-a-desktop") {
    for (const line of repeatable) console.log(line);
} else {
    for (const name of unsteady) console.log(`unsteady: ${name} passed only when it was repeated alone`);
    for (const name of failed) console.log(`failed: ${name}`);
    console.log(`${passed + unsteady.length} passed, ${failed.length} failed`);
    process.exitCode = failed.length > 0 ? 1 : 0;
}

function linesOf(file) {
    return files.includes(file) ? readFileSync(join(folder, file), "utf8").split("\n") : [];
}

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
