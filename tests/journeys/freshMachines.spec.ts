import { spawnSync } from 'node:child_process';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from '@playwright/test';

const root = join(import.meta.dirname, '..', '..');
let folder = '';

function write(name: string, text: string): string {
  const path = join(folder, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text, { mode: 0o755 });
  return path;
}

/** Runs a program of the clone that says which browser it was given. */
function run(machine: NodeJS.ProcessEnv = { CHROMIUM: 'own' }): string {
  // PATH holds only the clone's bin, which keeps the real machine's browsers from being found
  // through it. A preset CHROMIUM spares a run the search for one; passing {} brings the search
  // back.
  const env = { PATH: join(folder, 'bin'), npm_execpath: join(folder, 'npm.cjs'), ...machine };
  const args = [join(folder, 'tools', 'run.mjs'), 'greet', 'well'];
  const { stdout, stderr } = spawnSync(process.execPath, args, { env, encoding: 'utf8' });
  return stdout + stderr;
}

test.beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-clone-'));
  cpSync(join(root, 'tools', 'run.mjs'), join(folder, 'tools', 'run.mjs'));
  write('tools/greet.ts', 'console.log("ran", process.argv[2], process.env.CHROMIUM);');
  write('package-lock.json', 'one');
  write('bin/unzip', '');
  // Leaves a node_modules folder as an installation would and prints its first argument, by which
  // the tests tell "ci" from "exec".
  write(
    'npm.cjs',
    'require("fs").mkdirSync("node_modules", { recursive: true }); console.error(process.argv[2]);',
  );
});
test.afterEach(() => rmSync(folder, { recursive: true, force: true }));

test('a fresh clone gets its packages, again for a new lock, by a newer npm where it is too old', () => {
  const installed = 'Installing packages…\nran well own\nci\n';
  // The first run installs; the second finds the same lock file and goes straight to the program.
  expect([run(), run()]).toEqual([installed, 'ran well own\n']);
  write('package-lock.json', 'two');
  expect(run()).toBe(installed);
  write('package-lock.json', 'three');
  // The user agent is how the script learns npm's version. For 9.2.0 the expected command is
  // "exec" on x64 and still "ci" elsewhere.
  const old = run({ CHROMIUM: 'own', npm_config_user_agent: 'npm/9.2.0 node/v24.2.0 linux x64' });
  expect(old).toBe(installed.replace('ci', process.arch === 'x64' ? 'exec' : 'ci'));
});

test('what is installed draws the windows, but nothing of a snap; a missing browser is named', () => {
  // Gets the installation out of the way, so that the outputs below speak only of the browser.
  run();
  expect(run({})).toMatch(/Chromium is missing: install it |Install Google Chrome/);
  // A wrapper that leads into /snap is passed over, so Chrome is taken although this one is there.
  write('bin/chromium-browser', '#!/bin/sh\nexec /snap/bin/chromium "$@"\n');
  const chrome = write('bin/google-chrome-stable', '#!/bin/sh\n');
  expect(run({})).toBe(`ran well ${chrome}\n`);
  // Once a real chromium exists, it is preferred to Chrome.
  const chromium = write('bin/chromium', '#!/bin/sh\n');
  expect(run({})).toBe(`ran well ${chromium}\n`);
});

test('a browser is fetched once where none is installed', () => {
  const rule = '/proc/sys/kernel/apparmor_restrict_unprivileged_userns';
  // Applies when the user is not root and the rule file exists and starts with 1. The test is
  // skipped then.
  const isKept =
    process.getuid?.() !== 0 && existsSync(rule) && readFileSync(rule, 'utf8').startsWith('1');
  test.skip(isKept, 'This system gives a fetched browser no sandbox');
  const fetched = join(folder, 'fetched');
  // Pretends to download by creating the very file that executablePath names below, which the next
  // run then finds.
  write(
    'node_modules/playwright-core/cli.js',
    `if (process.argv[2] === 'install') require('fs').writeFileSync('${fetched}', '');
    console.error(process.argv[2]);`,
  );
  write(
    'node_modules/playwright-core/index.js',
    `exports.chromium = { executablePath: () => '${fetched}' };`,
  );
  run();
  expect(run({})).toContain(`ran well ${fetched}\ninstall\n`);
  // The word "install" is gone from the output: the file is there now, so nothing is fetched
  // again.
  expect(run({})).toBe(`ran well ${fetched}\n`);
});
