import { parentPort } from 'node:worker_threads';

const MOST_ISSUES = 100;

export function issue(offset, length, message, warning = false) {
  return { offset, length: Math.max(1, length), message, warning };
}

/** Answers the core's one question. Errors come first: the editor goes to the first issue. */
export function serve(check) {
  parentPort.once('message', ({ ext, text }) => {
    const issues = check(ext, text).sort((a, b) => a.warning - b.warning || a.offset - b.offset);
    parentPort.postMessage(issues.slice(0, MOST_ISSUES));
  });
}
