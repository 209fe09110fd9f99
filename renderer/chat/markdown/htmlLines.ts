const TAGS =
  'script|style|iframe|object|embed|form|input|button|link|meta|base|br|hr|img|div|span|p|h[1-6]|a|strong|em|b|i|u|s|pre|code|blockquote|section|article|header|footer|nav|aside|main|table|tr|td|th|ul|ol|li';
const OPENING_TAG = new RegExp(`<(?:${TAGS})(?:\\s[^<>]*)?/?>`, 'i');
const CODE_SPANS = /```[\s\S]*?```|`[^`]*`/g;

/** Quote marks and list bullets before the text of a line. */
const CONTAINERS = /^(?:\s|>|(?:[-*+]|\d{1,9}[.)])\s)*/;
const FENCE = /^(?:(`{3,})[^`]*|(~{3,}).*)$/;

/** Whether a line holds HTML outside of code. */
export function looksLikeHtmlLine(line: string): boolean {
  if (!line.includes('<')) return false;
  const text = line.replace(CODE_SPANS, '');
  const comment = text.indexOf('<!--');
  return (comment >= 0 && text.includes('-->', comment + 4)) || OPENING_TAG.test(text);
}

/** Follows whether a line lies inside a code fence. */
function createFenceWatch(): (line: string) => boolean {
  let open = '';
  return (line) => {
    const text = line.replace(CONTAINERS, '').trimEnd();
    const wasOpen = open !== '';
    if (wasOpen) {
      // Only the same character, at least as often and alone on its line, closes a fence.
      if (text.startsWith(open) && text === open.charAt(0).repeat(text.length)) open = '';
    } else {
      const fence = FENCE.exec(text);
      open = fence?.[1] ?? fence?.[2] ?? '';
    }
    return wasOpen || open !== '';
  };
}

const longestRun = (text: string): number =>
  Math.max(0, ...(text.match(/`+/g) ?? []).map((run) => run.length));

/**
 * The lines of a Markdown text, each with the text to draw instead: a line of HTML becomes code of
 * three lines. A table row stays: a line break inside a cell must not tear the table apart.
 */
export function replaceHtmlLines(text: string): { line: string; shown: string }[] {
  const isInFence = createFenceWatch();
  return text.split('\n').map((line) => {
    if (isInFence(line) || !looksLikeHtmlLine(line) || line.trimStart().startsWith('|')) {
      return { line, shown: line };
    }
    const fence = '`'.repeat(Math.max(3, longestRun(line) + 1));
    return { line, shown: `${fence}html\n${line}\n${fence}` };
  });
}

/** The text with its lines of HTML fenced as code, so that they are shown and never interpreted. */
export function fenceHtmlLines(text: string): string {
  if (!text.includes('<')) return text;
  return replaceHtmlLines(text)
    .map(({ shown }) => shown)
    .join('\n');
}
