/** A document over which a worker says nothing for so long is one that it will never get through. */
const SILENCE_LIMIT_MS = 60_000;

/**
 * Waits for `work`, which uses the worker, and then ends the worker, whatever came of it. Fails when
 * the worker breaks, falls silent or is no longer wanted.
 */
export async function withWorker<Result>(
  worker: Worker,
  work: () => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  const broken = Promise.withResolvers<never>();
  const fail = () => broken.reject(new Error('文件读取失败'));
  let timer = setTimeout(fail, SILENCE_LIMIT_MS);
  worker.addEventListener('message', () => {
    clearTimeout(timer);
    timer = setTimeout(fail, SILENCE_LIMIT_MS);
  });
  worker.addEventListener('error', fail);
  signal?.addEventListener('abort', fail);
  if (signal?.aborted) fail();
  try {
    return await Promise.race([broken.promise, work()]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', fail);
    worker.terminate();
  }
}
