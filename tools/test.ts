import { globSync, mkdirSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import spawn from 'cross-spawn';
import { buildWhatIsStale } from './build.ts';
import { readJourneyResults, readUnitResults, type TestResults } from './testResults.ts';

const root = join(import.meta.dirname, '..');
const results = join(root, 'dist', 'test-results');
/** With words, only the tests and journeys whose path has one of them. */
const words = process.argv.slice(2);
/** On a Mac it lies behind a link, which the application tells from the folder itself. */
const temporary = realpathSync.native(tmpdir());
/** What would make the tests differ from one computer to the next. */
const sameEverywhere: NodeJS.ProcessEnv = {
  TMPDIR: temporary,
  TEMP: temporary,
  // The tests talk to servers of their own, which a proxy may not reach.
  NO_PROXY: '127.0.0.1,localhost',
  no_proxy: '127.0.0.1,localhost',
  OPENAI_API_KEY: undefined,
};
let passed = 0;
/** Told at the very end, since the journeys alone fill many screens. */
const failures: string[] = [];
const flaky: string[] = [];

/** Runs a program of the project's packages; its failure does not keep the next one from running. */
function run(program: string, args: string[], env: NodeJS.ProcessEnv = {}): boolean {
  console.log(`\n> ${program} ${args.join(' ')}`);
  const { status } = spawn.sync(join(root, 'node_modules', '.bin', program), args, {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, ...sameEverywhere, ...env },
  });
  return status === 0;
}

function check(program: string, ...args: string[]): void {
  if (!run(program, args)) failures.push(`${program} failed`);
}

/** The files to name to a runner: none for all of them, null when the words leave it nothing. */
function choose(pattern: string): string[] | null {
  if (words.length === 0) return [];
  const files = globSync(pattern, { cwd: root })
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => words.some((word) => file.toLowerCase().includes(word.toLowerCase())));
  return files.length > 0 ? files : null;
}

function runChecks(): void {
  check('tsc', '--noEmit');
  check('oxlint');
  check('oxfmt', '--check');
  check('knip');
}

function runTests(
  program: string,
  args: string[],
  report: string,
  read: (path: string, root: string) => TestResults,
): void {
  rmSync(report, { force: true });
  const succeeded = run(program, args, { PLAYWRIGHT_JSON_OUTPUT_NAME: report });
  const before = failures.length;
  try {
    const results = read(report, root);
    passed += results.passed;
    failures.push(...results.failures);
    flaky.push(...(results.flaky ?? []));
  } catch (error) {
    failures.push(`${program} left no results: ${String(error)}`);
  }
  // An error between the tests, for example, belongs to none of them.
  if (!succeeded && failures.length === before) failures.push(`${program} failed`);
}

function runUnitTests(files: string[]): void {
  const report = join(results, 'unit.json');
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`];
  runTests('vitest', ['run', ...reporters, ...files], report, readUnitResults);
}

function runJourneys(files: string[]): void {
  const report = join(results, 'journeys.json');
  runTests('playwright', ['test', '--reporter=line,json', ...files], report, readJourneyResults);
}

const unitTests = choose('{agent-server,main,renderer,shared,standins}/**/*.test.{ts,tsx}');
const journeys = choose('tests/journeys/**/*.spec.ts');
if (!unitTests && !journeys) {
  console.error(`No test has ${words.join(' or ')} in its path.`);
  process.exit(1);
}
mkdirSync(results, { recursive: true });
if (words.length === 0) runChecks();
buildWhatIsStale();
if (unitTests) runUnitTests(unitTests);
if (journeys && process.platform === 'linux') runJourneys(journeys);
else if (journeys) console.log('\nThe journeys run on Linux only.');

if (flaky.length > 0) console.log(`\nWhat passed only when it ran again:\n\n${flaky.join('\n\n')}`);
if (failures.length > 0) console.log(`\nWhat failed:\n\n${failures.join('\n\n')}`);
console.log(`\n${passed} passed, ${failures.length} failed`);
process.exitCode = failures.length > 0 ? 1 : 0;
