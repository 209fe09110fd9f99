import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { commandEnvironment } from '../../config/environment.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import type { JsonObject } from '../../contracts.ts';
import { oneAtATime } from '../developer/oneAtATime.ts';
import { DESKTOP_COMMAND, DESKTOP_PROGRAM } from './desktopProgram.ts';

const MOST_COMPLAINT = 2_000;

const refusals = new Map<unknown, string>([
  ['no window', '没有找到这个窗口，请先查看窗口列表。'],
  ['no screen', '没有这块屏幕。'],
  ['not in front', 'Windows 没有把这个窗口切换到前面，请让用户点一下它。'],
  ['own window', '不能操作 Orvane 自己的窗口。请切换到别的窗口，或让用户把 Orvane 移开。'],
  ['no input', 'Windows 没有接受这次操作：窗口可能以管理员身份运行，或者屏幕已锁定。'],
  ['window changed', '输入途中换了窗口，已经停下。请截屏查看输入了多少。'],
]);

/** To start PowerShell and to compile its program takes seconds, so all chats share one. */
let running: ReturnType<typeof start> | undefined;

function start() {
  // Without `None` PowerShell itself would read what is meant for the program.
  const args = ['-NoProfile', '-NonInteractive', '-InputFormat', 'None', '-OutputFormat', 'Text'];
  const child = spawn('powershell.exe', [...args, '-Command', DESKTOP_COMMAND], {
    env: {
      ...commandEnvironment(),
      ORVANE_DESKTOP_PROGRAM: DESKTOP_PROGRAM,
      // The agent must not touch this application's own windows.
      ORVANE_DESKTOP_APPLICATION: String(process.ppid),
    },
    windowsHide: true,
  });
  let complaint = '';
  const ended = new AbortController();
  const end = () => {
    if (running?.child === child) running = undefined;
    ended.abort(new Error(`电脑控制没有运行。\n${complaint}`.trim()));
  };
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    complaint = (complaint + text).slice(-MOST_COMPLAINT);
  });
  child.once('close', end);
  child.on('error', (error) => {
    complaint ||= error.message;
    end();
  });
  // What is written to a program that has just ended is told by its end.
  child.stdin.on('error', () => {});
  return { child, ended: ended.signal, lines: createInterface({ input: child.stdout }) };
}

function readReply(line: string): JsonObject {
  const reply: unknown = JSON.parse(line);
  const { result, refusal, error } = isObject(reply) ? reply : {};
  if (isObject(result)) return result;
  throw new Error(refusals.get(refusal) ?? `Windows 报告错误：${String(error)}`);
}

/** Does one thing on the user's desktop, after what other chats do there. Stopped, it ends half-way. */
export function askDesktop(request: JsonObject, signal: AbortSignal): Promise<JsonObject> {
  return oneAtATime('desktop', async () => {
    signal.throwIfAborted();
    const { child, ended, lines } = (running ??= start());
    const over = AbortSignal.any([signal, ended]);
    const reply = once(lines, 'line', { signal: over }) as Promise<[string]>;
    child.stdin.write(`${JSON.stringify(request)}\n`);
    const [line] = await reply.catch(() => {
      child.kill();
      // An answer that still comes would pass for that of the next request.
      if (running?.child === child) running = undefined;
      throw over.reason;
    });
    return readReply(line);
  });
}

/** Waits until no other chat expects an answer. The next request starts the program again. */
export function endDesktop(): void {
  void oneAtATime('desktop', async () => {
    running?.child.kill();
    running = undefined;
  });
}
