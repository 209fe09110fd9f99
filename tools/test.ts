import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { buildWhatIsStale } from './build.ts';

const root = join(import.meta.dirname, '..');
const results = join(root, 'dist', 'test-results');
const counts = { passed: 0, failed: 0 };
let broken = false;

/** Runs a program of the project's packages; its failure does not keep the next one from running. */
function run(program: string, args: string[], env: NodeJS.ProcessEnv = {}): void {
  console.log(`\n> ${program} ${args.join(' ')}`);
  const { status } = spawnSync(join(root, 'node_modules', '.bin', program), args, {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, ...env },
    shell: process.platform === 'win32',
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

mkdirSync(results, { recursive: true });
run('tsc', ['--noEmit']);
run('oxlint', []);
run('oxfmt', ['--check']);
run('knip', []);

buildWhatIsStale();
run('vitest', [
  'run',
  '--reporter=default',
  '--reporter=json',
  `--outputFile.json=${join(results, 'unit.json')}`,
]);
const unit = readResults('unit.json');
counts.passed += Number(unit['numPassedTests'] ?? 0);
counts.failed += Number(unit['numFailedTests'] ?? 0);

run('playwright', ['test', '--reporter=line,json'], {
  PLAYWRIGHT_JSON_OUTPUT_NAME: join(results, 'journeys.json'),
});
const journeys = readResults('journeys.json')['stats'] as { [key: string]: number } | undefined;
counts.passed += (journeys?.['expected'] ?? 0) + (journeys?.['flaky'] ?? 0);
counts.failed += journeys?.['unexpected'] ?? 0;

console.log(`\n${counts.passed} passed, ${counts.failed} failed`);
process.exitCode = broken || counts.failed > 0 ? 1 : 0;
