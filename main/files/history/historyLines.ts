import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';

export type HistorySource = 'Codex' | 'Tessary' | 'Claude Code';

/** Answers nothing for a line that is not JSON, such as one that is still being written. */
export function parseLine(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}

/** Codex begins the file of a sub-agent like this: its work belongs to another conversation. */
export function isSubagentRecord({ type, payload }: JsonObject): boolean {
  if (type !== 'session_meta' || !isObject(payload)) return false;
  const { source } = payload;
  return isObject(source) && Boolean(source['subagent']);
}

/** A line may hold whole pictures, so no piece of it is searched twice. */
export async function* readLines(text: AsyncIterable<string>): AsyncGenerator<string> {
  let line: string[] = [];
  for await (const piece of text) {
    const [end = '', ...next] = piece.split('\n');
    line.push(end);
    for (const start of next) {
      yield line.join('');
      line = [start];
    }
  }
  yield line.join('');
}
