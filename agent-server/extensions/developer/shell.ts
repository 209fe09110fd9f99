import type { ChildProcess } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { z } from 'zod';
import { commandEnvironment } from '../../config/environment.ts';
import { LONGEST_WAIT_SECONDS } from '../../config/records.ts';
import type { ToolCallContext, ToolOutcome } from '../../contracts.ts';
import { ownTool, text } from '../ownTools.ts';
import { CommandOutput } from './commandOutput.ts';
import { inspectPath, resolvePath } from './places.ts';
import { endGroup, groupLives, spawnGroup } from '../processGroup.ts';

/** How long the output of an ended command is waited for; less when others hold it open. */
const DRAIN_MS = 2_000;
const SHARED_DRAIN_MS = 150;

const shell = findShell();

const input = z.object({
  command: z.string().min(1).describe(`Runs in ${shell.name}, without a terminal`),
  cwd: z.string().optional().describe('Folder to run in; the working folder when left out'),
  timeout: z.number().positive().optional().describe('Ends the command after this many seconds'),
});

/** Runs commands and knows which of them left programs running. */
export function createShell(idleSeconds: number) {
  const left = new Set<ChildProcess>();
  const forgetEnded = () => {
    for (const child of left) if (!groupLives(child.pid ?? 0)) left.delete(child);
  };
  return {
    isBusy(): boolean {
      forgetEnded();
      return left.size > 0;
    },
    tool: ownTool({
      name: 'shell',
      description:
        'Run a shell command and return its output. Programs started in the background keep ' +
        'running until the session is closed.',
      input,
      readOnly: false,
      inspect: async ({ cwd }, workingDir) => (cwd ? inspectPath(cwd, workingDir) : {}),
      async run({ command, cwd, timeout }, context) {
        forgetEnded();
        const folder =
          cwd === undefined ? context.workingDir : resolvePath(cwd, context.workingDir);
        if (!statSync(folder).isDirectory()) throw new Error(`${folder} is not a folder.`);
        const limit =
          timeout === undefined
            ? { idle: idleSeconds }
            : { total: Math.min(timeout, LONGEST_WAIT_SECONDS) };
        const { child, outcome } = await runCommand(command, folder, limit, context);
        if (child.pid !== undefined && groupLives(child.pid)) left.add(child);
        return outcome;
      },
    }),
    async close(): Promise<void> {
      await Promise.all([...left].map(endGroup));
    },
  };
}

async function runCommand(
  command: string,
  folder: string,
  limit: { idle: number } | { total: number },
  context: ToolCallContext,
): Promise<{ child: ChildProcess; outcome: ToolOutcome }> {
  context.signal.throwIfAborted();
  const args = [...shell.args, shell.prelude + command];
  const child = await spawnGroup(shell.program, args, folder, commandEnvironment());
  const output = new CommandOutput((notification) => context.notify(notification));
  let stopped = '';
  const stop = (reason: string) => {
    if (stopped !== '') return;
    stopped = reason;
    void endGroup(child);
  };
  const cancel = () => stop('Cancelled.');
  context.signal.addEventListener('abort', cancel);
  if (context.signal.aborted) cancel();
  const timer =
    'total' in limit
      ? setTimeout(() => stop(`Ended after ${limit.total} s.`), limit.total * 1000)
      : setTimeout(() => stop(`Ended after ${limit.idle} s without output.`), limit.idle * 1000);
  const onOutput = (stream: 'stdout' | 'stderr') => (bytes: Buffer) => {
    if ('idle' in limit) timer.refresh();
    output.add(stream, bytes);
  };
  child.stdout.on('data', onOutput('stdout'));
  child.stderr.on('data', onOutput('stderr'));
  try {
    const end = await ended(child);
    const problem = stopped || end;
    output.finish();
    const shown = [output.text(), problem].filter((part) => part !== '').join('\n');
    const outcome = { content: [text(shown || 'No output.')], failed: problem !== '' };
    return { child, outcome };
  } finally {
    clearTimeout(timer);
    context.signal.removeEventListener('abort', cancel);
    // What a background program writes from now on is read and dropped, or it would block.
    for (const stream of [child.stdout, child.stderr]) stream.removeAllListeners('data').resume();
  }
}

/** Answers what went wrong, an empty text for nothing. */
async function ended(child: ChildProcess): Promise<string> {
  const closed = new Promise<void>((resolve) => child.once('close', () => resolve()));
  const problem = await new Promise<string>((resolve) => {
    child.once('exit', (code, signal) => {
      if (signal) resolve(`Ended by ${signal}.`);
      else resolve(code === 0 ? '' : `Exit code ${code}.`);
    });
  });
  const shared = child.pid !== undefined && groupLives(child.pid);
  await Promise.race([closed, sleep(shared ? SHARED_DRAIN_MS : DRAIN_MS)]);
  return problem;
}

interface Shell {
  name: string;
  program: string;
  args: string[];
  /** Stands before each command. */
  prelude: string;
}

function findShell(): Shell {
  if (process.platform === 'win32') {
    // PowerShell takes `npm` for `npm.ps1`, and by itself refuses to run any script.
    const policy = ['-ExecutionPolicy', 'Bypass'];
    const args = ['-NoProfile', '-NonInteractive', ...policy, '-Command'];
    // Otherwise texts come and go in the code page of the system's language, or as plain ASCII.
    const prelude =
      'try { [Console]::OutputEncoding = $OutputEncoding = New-Object Text.UTF8Encoding $false } catch {}; ';
    const name = 'Windows PowerShell 5.1, no && or ||';
    return { name, program: 'powershell.exe', args, prelude };
  }
  const bash = ['/bin/bash', '/usr/bin/bash'].find((path) => existsSync(path));
  const name = bash ? 'bash' : 'sh';
  return { name, program: bash ?? '/bin/sh', args: ['-c'], prelude: '' };
}
