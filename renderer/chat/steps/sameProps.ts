function isSame(before: unknown, after: unknown): boolean {
  if (Object.is(before, after)) return true;
  if (Array.isArray(before) && Array.isArray(after)) {
    return before.length === after.length && before.every((item, at) => Object.is(item, after[at]));
  }
  return false;
}

/**
 * For `memo`: lists count as the same when they hold the same items. Messages and their parts keep
 * their identity until they change, but the lists around them are often made anew.
 */
export function hasSameProps<Props extends object>(before: Props, after: Props): boolean {
  const values = new Map<string, unknown>(Object.entries(before));
  const entries = Object.entries(after);
  return (
    values.size === entries.length &&
    entries.every(([name, value]) => isSame(values.get(name), value))
  );
}
