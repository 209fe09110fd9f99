import { desktopBridge } from '../agent/bridge.ts';

/** What a failure says, or `fallback` when it says nothing. */
export function failureText(error: unknown, fallback: string): string {
  return (error instanceof Error && error.message) || fallback;
}

/** Sends a profile operation. Fails with the refusal's text, or with `noResult` without an answer. */
export async function requestProfile<Result>(
  username: string,
  operation: string,
  data: object,
  noResult: string,
): Promise<Result> {
  const { result, error } = await desktopBridge.orvaneProfile(username, operation, data);
  if (error || !result) throw new Error(error || noResult);
  return result as Result;
}
