/** Whether an answer has the lists of these names, without which its screen could not be drawn. */
export function hasLists(answer: unknown, ...names: string[]): boolean {
  const fields: Record<string, unknown> = { ...(answer as object | undefined) };
  return names.every((name) => Array.isArray(fields[name]));
}
