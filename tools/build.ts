import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, globSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..');
const sources = [
  '{agent-server,main,renderer,shared,standins,tools}/**/*.{ts,tsx,mjs,css,json,svg,png}',
  'renderer/film/documents/**/*.md',
  'public/**',
  '*.{ts,json,html}',
];

/** Electron's program comes by a download of its own; without it the desktop stand-in is built in. */
export function hasElectron(): boolean {
  return (
    process.env['ELECTRON_OVERRIDE_DIST_PATH'] !== undefined ||
    existsSync(join(root, 'node_modules', 'electron', 'path.txt'))
  );
}

function stateOfSources(): string {
  const hash = createHash('sha256').update(hasElectron() ? 'electron' : 'stand-in');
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
export function buildWhatIsStale(): void {
  const mark = join(root, 'dist', 'built');
  const state = stateOfSources();
  if (existsSync(mark) && readFileSync(mark, 'utf8') === state) return;
  console.log('Building…');
  const vite = join(root, 'node_modules', 'vite', 'bin', 'vite.js');
  const mode = hasElectron() ? [] : ['--mode', 'standin'];
  // In processes of their own: a build sets NODE_ENV for all that this one starts afterwards.
  run([vite, 'build', '--logLevel', 'error', ...mode]);
  run([join(import.meta.dirname, 'buildAgentServer.ts')]);
  run([join(import.meta.dirname, 'buildToolsFolder.ts')]);
  run([join(import.meta.dirname, 'buildOfficeFiles.ts')]);
  mkdirSync(join(root, 'dist'), { recursive: true });
  writeFileSync(mark, state);
}

if (import.meta.main) {
  buildWhatIsStale();
  if (!hasElectron()) {
    console.log(
      'Built with the desktop stand-in: this is for trying it out, not for an installer.',
    );
  }
}
