/** Models write plain line feeds, also for files that Windows programs wrote. */

export const withLineFeeds = (text: string) => text.replaceAll('\r\n', '\n');

export const withCrLf = (text: string) => text.replace(/\r?\n/g, '\r\n');

/** Whether most lines end so. */
export function usesCrLf(text: string): boolean {
  const crLf = text.length - withLineFeeds(text).length;
  return crLf * 2 > text.length - text.replaceAll('\n', '').length;
}

/**
 * Finds `before` however its lines end. What stays keeps its endings; `after` gets those of what it
 * replaces, else those of the file.
 */
export function replaceText(
  content: string,
  before: string,
  after: string,
): { changed: string; count: number } {
  const [wanted = '', replacement = ''] = [before, after].map((text) =>
    // A line that was copied up to its line feed ends in half an ending.
    withLineFeeds(text).replace(/(?<=[^])\r$/, ''),
  );
  const [first = '', ...others] = withLineFeeds(content).split(wanted);
  let at = 0;
  /** The next piece of the content, as long as `plain` is with line feeds only. */
  const take = (plain: string) => {
    const start = at;
    for (let left = plain.length; left > 0; left -= 1) at += content.startsWith('\r\n', at) ? 2 : 1;
    return content.slice(start, at);
  };
  const isCrLfFile = usesCrLf(content);
  let changed = take(first);
  for (const kept of others) {
    const replaced = take(wanted);
    const isCrLf = replaced.includes('\n') ? usesCrLf(replaced) : isCrLfFile;
    changed += (isCrLf ? withCrLf(replacement) : replacement) + take(kept);
  }
  return { changed, count: others.length };
}
