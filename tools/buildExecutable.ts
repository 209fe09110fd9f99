import { execFileSync } from 'node:child_process';
import { copyFileSync, existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';

/** Node's own mark, which tells it that a script was put into its program. */
const FUSE = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2';

/**
 * Makes a copy of this Node that runs `script` and nothing else: Windows starts only real programs
 * without a shell. The script stays outside, where its path leads from the copy, so the copy is made
 * anew only for another Node.
 */
export function buildExecutable(script: string, executable: string): void {
  const source = `require('node:module').createRequire(process.execPath)(${JSON.stringify(script)});`;
  const mark = `${executable}.built`;
  const state = `${process.version}\n${source}`;
  if (existsSync(executable) && existsSync(mark) && readFileSync(mark, 'utf8') === state) return;

  const main = `${executable}.cjs`;
  const settings = `${executable}.json`;
  const blob = `${executable}.blob`;
  const copy = `${executable}.new`;
  try {
    writeFileSync(main, source);
    const options = {
      main,
      output: blob,
      disableExperimentalSEAWarning: true,
      execArgv: ['--disable-warning=ExperimentalWarning'],
    };
    writeFileSync(settings, JSON.stringify(options));
    runNode('--experimental-sea-config', settings);
    copyFileSync(process.execPath, copy);
    const postject = createRequire(import.meta.url).resolve('postject/dist/cli.js');
    runNode(postject, copy, 'NODE_SEA_BLOB', blob, '--sentinel-fuse', FUSE);
    renameSync(copy, executable);
    writeFileSync(mark, state);
  } finally {
    for (const path of [main, settings, blob, copy]) rmSync(path, { force: true });
  }
}

/** What it writes is shown only with a failure. */
function runNode(...args: string[]): void {
  execFileSync(process.execPath, args, { stdio: 'pipe', encoding: 'utf8' });
}
