/** All of a value in lines for people. Texts stand as they are, without quotes or escapes. */
export function outline(value: unknown): string[] {
  if (Array.isArray(value)) {
    return value.flatMap((entry: unknown) =>
      outline(entry).map((line, index) => (index === 0 ? '- ' : '  ') + line),
    );
  }
  if (typeof value !== 'object' || value === null) return String(value).split('\n');
  return Object.entries(value).flatMap(([name, inner]) => {
    if (isEmpty(inner)) return [];
    const lines = outline(inner);
    const isShort = typeof inner !== 'object' && lines.length === 1;
    return isShort ? [`${name}: ${lines[0]}`] : [`${name}:`, ...lines.map((line) => `  ${line}`)];
  });
}

/** Such a value says nothing to the agent. */
export const isEmpty = (value: unknown): boolean =>
  value === undefined ||
  value === null ||
  value === '' ||
  (typeof value === 'object' && Object.keys(value).length === 0);
