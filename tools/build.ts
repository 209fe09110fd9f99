import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  existsSync,
  globSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..');
const sources = [
  '{agent-server,main,renderer,shared,standins,tools}/**/*.{ts,tsx,mjs,css,json,svg,png}',
  'renderer/film/documents/**/*.md',
  'public/**',
  '*.{ts,json,html}',
];

/** On Linux Chromium draws the windows of whoever works on the project. */
export const usesElectron = process.platform !== 'linux';

type Mode = 'production' | 'standin';

function stateOfSources(mode: Mode): string {
  const hash = createHash('sha256').update(mode);
  for (const file of globSync(sources, { cwd: root }).sort()) {
    if (file.includes('.test.')) continue;
    const { mtimeMs, size } = statSync(join(root, file));
    hash.update(`${file}\0${mtimeMs}\0${size}\n`);
  }
  return hash.digest('hex');
}

function run(args: string[]): void {
  execFileSync(process.execPath, args, { cwd: root, stdio: ['ignore', 'ignore', 'inherit'] });
}

/** Builds the application and the agent server, unless nothing changed since the last time. */
export function buildWhatIsStale(mode: Mode = usesElectron ? 'production' : 'standin'): void {
  const mark = join(root, 'dist', 'built');
  const state = stateOfSources(mode);
  if (existsSync(mark) && readFileSync(mark, 'utf8') === state) return;
  console.log('Building…');
  // A build that is broken off may leave another mode's program.
  rmSync(mark, { force: true });
  const vite = join(root, 'node_modules', 'vite', 'bin', 'vite.js');
  // Each runs in its own process: a build sets NODE_ENV for all that this one starts.
  run([vite, 'build', '--logLevel', 'error', '--mode', mode]);
  run([join(import.meta.dirname, 'buildAgentServer.ts')]);
  run([join(import.meta.dirname, 'buildToolsFolder.ts')]);
  run([join(import.meta.dirname, 'buildOfficeFiles.ts')]);
  mkdirSync(join(root, 'dist'), { recursive: true });
  writeFileSync(mark, state);
}

// What a publisher packs runs on Electron everywhere.
if (import.meta.main) buildWhatIsStale('production');
