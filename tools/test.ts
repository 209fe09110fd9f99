import { globSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import spawn from 'cross-spawn';
import { buildWhatIsStale } from './build.ts';

const root = join(import.meta.dirname, '..');
const results = join(root, 'dist', 'test-results');
/** With words, only the tests and journeys whose path has one of them. */
const words = process.argv.slice(2);
const counts = { passed: 0, failed: 0 };
let broken = false;

/** Runs a program of the project's packages; its failure does not keep the next one from running. */
function run(program: string, args: string[], env: NodeJS.ProcessEnv = {}): void {
  console.log(`\n> ${program} ${args.join(' ')}`);
  const { status } = spawn.sync(join(root, 'node_modules', '.bin', program), args, {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, ...env },
  });
  if (status !== 0) broken = true;
}

function readResults(file: string): { [key: string]: unknown } {
  try {
    return JSON.parse(readFileSync(join(results, file), 'utf8')) as { [key: string]: unknown };
  } catch {
    broken = true;
    return {};
  }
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
  run('tsc', ['--noEmit']);
  run('oxlint', []);
  run('oxfmt', ['--check']);
  run('knip', []);
}

function runUnitTests(files: string[]): void {
  const output = `--outputFile.json=${join(results, 'unit.json')}`;
  run('vitest', ['run', '--reporter=default', '--reporter=json', output, ...files]);
  const unit = readResults('unit.json');
  counts.passed += Number(unit['numPassedTests'] ?? 0);
  counts.failed += Number(unit['numFailedTests'] ?? 0);
}

function runJourneys(files: string[]): void {
  run('playwright', ['test', '--reporter=line,json', ...files], {
    PLAYWRIGHT_JSON_OUTPUT_NAME: join(results, 'journeys.json'),
  });
  const journeys = readResults('journeys.json')['stats'] as { [key: string]: number } | undefined;
  counts.passed += (journeys?.['expected'] ?? 0) + (journeys?.['flaky'] ?? 0);
  counts.failed += journeys?.['unexpected'] ?? 0;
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
if (journeys) runJourneys(journeys);

console.log(`\n${counts.passed} passed, ${counts.failed} failed`);
process.exitCode = broken || counts.failed > 0 ? 1 : 0;
