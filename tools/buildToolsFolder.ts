import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { Client } from '@modelcontextprotocol/client';
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio';
import { toolsLayout } from '../shared/toolsFolder.ts';

const root = join(import.meta.dirname, '..');
const manifest = createRequire(import.meta.url).resolve('playwright-core/package.json');

async function listTools(command: string, script: string): Promise<unknown> {
  const client = new Client({ name: 'build', version: '1.0.0' });
  await client.connect(new StdioClientTransport({ command, args: [script, 'mcp'] }));
  try {
    return (await client.listTools()).tools;
  } finally {
    await client.close();
  }
}

function makeRoom(path: string): string {
  rmSync(path, { recursive: true, force: true });
  mkdirSync(dirname(path), { recursive: true });
  return path;
}

/** Puts this Node and the installed Playwright where a development run looks for them. */
export async function buildToolsFolder(folder = join(root, 'src', 'bin')): Promise<void> {
  const layout = toolsLayout(process.platform);
  const runtime = join(folder, layout.runtime);
  const script = join(folder, layout.playwright);
  const list = join(folder, layout.browserTools);
  const mark = `${list}.built`;
  const state = [process.execPath, process.version, manifest, readFileSync(manifest)].join('\n');
  const isThere = [runtime, script, list, mark].every((path) => existsSync(path));
  if (isThere && readFileSync(mark, 'utf8') === state) return;

  // Windows lets only administrators link to a file.
  const place = process.platform === 'win32' ? copyFileSync : symlinkSync;
  place(process.execPath, makeRoom(runtime));
  symlinkSync(dirname(manifest), makeRoom(dirname(script)), 'junction');
  writeFileSync(list, JSON.stringify(await listTools(runtime, script)));
  writeFileSync(mark, state);
}

if (import.meta.main) await buildToolsFolder();
