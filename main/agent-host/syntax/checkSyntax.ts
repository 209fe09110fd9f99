import { once } from 'node:events';
import { Worker } from 'node:worker_threads';

/** Runs a checker on one text, in a thread with bounds of its own that is gone afterwards. */
export async function checkSyntax(program: string, ext: string, text: string): Promise<unknown> {
  const worker = new Worker(program, {
    eval: true,
    env: {},
    execArgv: [],
    resourceLimits: { maxOldGenerationSizeMb: 160, stackSizeMb: 4 },
  });
  const ended = new AbortController();
  // An error without a listener, also one after the answer, would end this process.
  worker.on('error', () => ended.abort());
  worker.on('exit', () => ended.abort());
  try {
    worker.postMessage({ ext, text });
    const [answer] = await once(worker, 'message', { signal: ended.signal });
    return answer;
  } finally {
    await worker.terminate();
  }
}
