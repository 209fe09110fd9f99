/** What can be told of a value that came from outside or was thrown. */

export type JsonRecord = Record<string, unknown>;

/** An object with named members, not a list. */
export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The file or folder that was asked for does not exist. */
export function isMissing(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'ENOENT';
}
