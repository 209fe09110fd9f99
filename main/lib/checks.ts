/**
 * Tells a missing file or folder (ENOENT) from other failures.
 */
export function isMissing(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'ENOENT';
}
