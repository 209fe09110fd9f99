/** Finds the row of `table` that lists a file's extension; blanks stand between the extensions. */
export function lookupByExtension(
  table: Readonly<Record<string, string>>,
): (name: string) => string | undefined {
  const rows = new Map(
    Object.entries(table).flatMap(([row, extensions]) =>
      extensions.split(' ').map((extension) => [extension, row] as const),
    ),
  );
  return (name) => rows.get(/\.([a-z0-9]+)$/i.exec(name)?.[1]?.toLowerCase() ?? '');
}
