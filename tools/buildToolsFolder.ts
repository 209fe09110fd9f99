import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  copyFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { Client } from '@modelcontextprotocol/client';
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio';
import { toolsLayout } from '../shared/toolsFolder.ts';
import { copyPackages } from './copyPackages.ts';

const root = join(import.meta.dirname, '..');

/** What the agent loads besides its own bundle. */
export const nativePackages = [
  'node-llama-cpp',
  'sherpa-onnx-node',
  '@napi-rs/keyring',
  '@silvia-odwyer/photon-node',
];

async function listTools(command: string, script: string): Promise<unknown> {
  const client = new Client({ name: 'build', version: '1.0.0' });
  await client.connect(new StdioClientTransport({ command, args: [script, 'mcp'] }));
  try {
    return (await client.listTools()).tools;
  } finally {
    await client.close();
  }
}

/** A link needs no memory of its own, but Windows replaces no program that runs by any name. */
function copyProgram(source: string, target: string): void {
  try {
    if (process.platform !== 'win32') return linkSync(source, target);
  } catch {
    // The program lies on another disk, or belongs to the system.
  }
  copyFileSync(source, target);
}

function copyNode(runtime: string): void {
  rmSync(dirname(runtime), { recursive: true, force: true });
  mkdirSync(dirname(runtime), { recursive: true });
  copyProgram(process.execPath, runtime);
  const folders = [dirname(process.execPath), dirname(dirname(process.execPath))];
  const licence = folders.map((folder) => join(folder, 'LICENSE')).find((path) => existsSync(path));
  if (licence) copyFileSync(licence, join(dirname(runtime), 'LICENSE'));
  if (spawnSync(runtime, ['--version']).status === 0) return;
  // The Node.js of some package managers needs libraries beside it.
  console.warn('This Node.js runs only in its own place: a build with it cannot be installed.');
  rmSync(runtime);
  symlinkSync(process.execPath, runtime);
}

/** Puts this Node, Playwright and the agent's native packages where the application looks for them. */
export async function buildToolsFolder(folder = join(root, 'src', 'bin')): Promise<void> {
  const layout = toolsLayout(process.platform);
  const runtime = join(folder, layout.runtime);
  const packages = join(folder, layout.packages);
  const list = join(folder, layout.browserTools);
  const mark = join(packages, '.built');
  const lock = createHash('sha256').update(readFileSync(join(root, 'package-lock.json')));
  const state = [process.version, process.arch, lock.digest('hex')].join(' ');
  // Whoever cleans the folder but for its packages has the mark, and not the rest.
  const isWhole = [mark, runtime, list].every((path) => existsSync(path));
  if (isWhole && readFileSync(mark, 'utf8') === state) return;

  copyNode(runtime);
  rmSync(packages, { recursive: true, force: true });
  copyPackages([...nativePackages, 'playwright-core'], packages);
  const tools = await listTools(runtime, join(folder, layout.playwright));
  writeFileSync(list, JSON.stringify(tools));
  writeFileSync(mark, state);
}

if (import.meta.main) await buildToolsFolder();
