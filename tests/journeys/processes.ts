import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect } from '@playwright/test';
import type { Application } from './application.ts';

/** The process and everything below it, as Linux lists them. */
function processTree(root: number): number[] {
  const parents = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map((pid) => {
      const fields =
        read(join('/proc', pid, 'stat'))
          .split(') ')
          .at(-1) ?? '';
      return { pid: Number(pid), parent: Number(fields.split(' ')[1]) };
    });
  const found = [root];
  for (const known of found) {
    found.push(...parents.filter(({ parent }) => parent === known).map(({ pid }) => pid));
  }
  return found;
}

/** A process or a file may be gone by now. */
function read(path: string): string {
  try {
    return readFileSync(path, 'latin1');
  } catch {
    return '';
  }
}

/** Every file below a folder. A running program also takes folders away meanwhile. */
export function readFiles(folder: string): { name: string; text: string }[] {
  const list = () => {
    try {
      return readdirSync(folder, { withFileTypes: true });
    } catch {
      return [];
    }
  };
  return list().flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return readFiles(path);
    return entry.isFile() ? [{ name: entry.name, text: read(path) }] : [];
  });
}

/** A process by what it runs, be it a program or a script. */
function describeProcess(pid: number): { name: string; commandLine: string } {
  const commandLine = read(`/proc/${pid}/cmdline`);
  const [program = '', ...args] = commandLine.split('\0');
  const script = args.find((argument) => !argument.startsWith('-')) ?? '';
  const isNode = basename(program) === basename(process.execPath);
  return { name: basename(isNode ? script : program), commandLine };
}

/** The ids of the application's processes that run this program. */
export function findProcesses(application: Application, name: string): number[] {
  const pids = processTree(application.process.pid ?? 0);
  return pids.filter((pid) => describeProcess(pid).name === name);
}

/** Ends the core, its pages and its agents at once, as a loss of power does. */
export async function killEverything(application: Application): Promise<void> {
  const ended = once(application.process, 'exit');
  for (const pid of processTree(application.process.pid ?? 0)) {
    try {
      process.kill(pid, 'SIGKILL');
    } catch {
      // The process has gone with the one before.
    }
  }
  await ended;
}

/**
 * Kills the agent servers of two windows and waits for the new ones: a window that has not noticed
 * yet would send into the lost connection.
 */
export async function replaceAgents(application: Application): Promise<void> {
  const agents = findProcesses(application, 'nimbrel.mjs');
  expect(agents).toHaveLength(2);
  for (const agent of agents) process.kill(agent, 'SIGKILL');
  const newAgents = () =>
    findProcesses(application, 'nimbrel.mjs').filter((agent) => !agents.includes(agent));
  await expect.poll(newAgents).toHaveLength(2);
}

/** A text as files, addresses, records and headers may hold it, read byte by byte. */
function formsOf(secret: string): string[] {
  // What stands before a text shifts its letters in Base64, and its ends hold neighbours.
  const encoded = ['', ' ', '  '].map((before) => {
    const text = Buffer.from(before + secret).toString('base64url');
    return text.slice(before ? 4 : 0, -3);
  });
  const forms = [
    secret,
    encodeURIComponent(secret),
    JSON.stringify(secret).slice(1, -1),
    ...encoded,
    ...encoded.map((text) => text.replaceAll('-', '+').replaceAll('_', '/')),
  ].map((text) => Buffer.from(text).toString('latin1'));
  // Browsers keep some texts with two bytes for each character.
  return [...forms, Buffer.from(secret, 'utf16le').toString('latin1')];
}

/**
 * Where a running application has written any of the texts: into a file of its folder, to its
 * output, or into the arguments or the environment of one of its processes.
 */
export function placesOf(
  application: Pick<Application, 'folder' | 'process' | 'output'>,
  secrets: readonly string[],
): string[] {
  const files = readFiles(application.folder).map(({ name, text }) => ({ place: name, text }));
  const processes = processTree(application.process.pid ?? 0).flatMap((pid) => {
    const { name, commandLine } = describeProcess(pid);
    return [
      { place: `arguments of ${name}`, text: commandLine },
      { place: `environment of ${name}`, text: read(`/proc/${pid}/environ`) },
    ];
  });
  const places = [...files, ...processes, { place: 'output', text: application.output() }];
  const forms = secrets.flatMap(formsOf);
  const found = places.filter(({ text }) => forms.some((form) => text.includes(form)));
  return [...new Set(found.map(({ place }) => place))].toSorted();
}
