/**
 * Turns a byte count into short text in steps of 1024: 1536 becomes 2KB.
 */
const KIB = 1024;

export function formatByteCount(bytes: number): string {
  if (bytes < KIB) return `${bytes}B`;
  if (bytes < KIB ** 2) return `${(bytes / KIB).toFixed(0)}KB`;
  if (bytes < KIB ** 3) return `${(bytes / KIB ** 2).toFixed(0)}MB`;
  return `${(bytes / KIB ** 3).toFixed(1)}GB`;
}
