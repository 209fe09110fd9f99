import { readFileSync } from 'node:fs';
import { relative } from 'node:path';
import { stripVTControlCharacters } from 'node:util';

export interface TestResults {
  passed: number;
  /** One text for each failure: file, name and the first lines of the error. */
  failures: string[];
  /** The same for those that passed only when they ran again. */
  flaky?: string[];
}

interface UnitReport {
  numPassedTests: number;
  testResults: {
    name: string;
    status: string;
    message: string;
    assertionResults: { fullName: string; status: string; failureMessages: string[] }[];
  }[];
}

interface JourneySuite {
  specs: {
    file: string;
    line: number;
    title: string;
    tests: { status: string; results: { errors: { message?: string }[] }[] }[];
  }[];
  suites?: JourneySuite[];
}

interface JourneyReport {
  suites: JourneySuite[];
  errors: { message?: string; location?: { file: string } }[];
  stats: { expected: number; flaky: number };
}

const LINES_OF_AN_ERROR = 6;
/** Calls inside packages, and the lines of the test that Playwright prints around the place. */
const NOISE = /^\s*(at .*(node_modules|node:internal|<anonymous>)|>?\s*\d* \||$)/;

function describe(name: string, error = ''): string {
  const lines = stripVTControlCharacters(error).split('\n');
  const first = lines.filter((line) => !NOISE.test(line)).slice(0, LINES_OF_AN_ERROR);
  return [name, ...first.map((line) => `    ${line.trim().slice(0, 300)}`)].join('\n');
}

export function readUnitResults(path: string, root: string): TestResults {
  const report = JSON.parse(readFileSync(path, 'utf8')) as UnitReport;
  const failures = report.testResults.flatMap(({ name, status, message, assertionResults }) => {
    const file = relative(root, name);
    const failed = assertionResults.filter((test) => test.status === 'failed');
    // A file that cannot be loaded has no tests.
    if (status === 'failed' && failed.length === 0) return [describe(file, message)];
    return failed.map((test) => describe(`${file} › ${test.fullName}`, test.failureMessages[0]));
  });
  return { passed: report.numPassedTests, failures };
}

export function readJourneyResults(path: string, root: string): TestResults {
  const { suites, errors, stats } = JSON.parse(readFileSync(path, 'utf8')) as JourneyReport;
  const find = (wanted: string, suite: JourneySuite): string[] => [
    ...suite.specs.flatMap(({ file, line, title, tests }) =>
      tests
        .filter(({ status }) => status === wanted)
        .map(({ results }) => {
          const { message } = results.flatMap((result) => result.errors)[0] ?? {};
          return describe(`tests/journeys/${file}:${line} › ${title}`, message);
        }),
    ),
    ...(suite.suites ?? []).flatMap((inner) => find(wanted, inner)),
  ];
  const unloaded = errors.map(({ message, location }) =>
    describe(location ? relative(root, location.file) : 'playwright', message),
  );
  return {
    passed: stats.expected + stats.flaky,
    failures: [...suites.flatMap((suite) => find('unexpected', suite)), ...unloaded],
    flaky: suites.flatMap((suite) => find('flaky', suite)),
  };
}
