/*
 * Builds a complete HTML page around some content and returns it as bytes with their content type.
 * The title and the note go through escape, while the content and the extra style enter the page
 * as they are, so a caller must escape any plain text it puts into them. The extra style follows
 * the base style, so its rules win at equal specificity.
 */
import type { Answer } from './contract.ts';

/**
 * These must cover every character in the class of the pattern below; a letter without an entry
 * would pass unchanged.
 */
const escapes: { [letter: string]: string } = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
};
/**
 * Works in a single pass, so an ampersand it has just written is not escaped again: `a<b & c`
 * becomes `a&lt;b &amp; c`. Single quotes stay as they are, so an attribute that holds the result
 * needs double quotes.
 */
export const escape = (text: string) =>
  text.replace(/[&<>"]/g, (letter) => escapes[letter] ?? letter);

/**
 * The dark scheme only redefines the variables. A colour written directly into a rule would stay
 * the same in both schemes.
 */
const baseStyle = `
:root { color-scheme: light dark; --ground: #f5f7fa; --paper: #fff; --text: #222832; --quiet: #5c6573; --line: #d5dbe3; --mark: #1c60a6 }
@media (prefers-color-scheme: dark) { :root { --ground: #16191e; --paper: #1e2228; --text: #e6e9ee; --quiet: #a3abb7; --line: #3a414b; --mark: #8ab8e8 } }
* { box-sizing: border-box }
body { margin: 0; background: var(--ground); color: var(--text); font: 15px/1.75 "Segoe UI", "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif }
header { position: sticky; top: 0; display: flex; gap: 12px; align-items: center; padding: 10px 24px; background: var(--paper); border-bottom: 1px solid var(--line) }
header strong { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; font-weight: 600 }
header span { flex: none; padding: 0 8px; border: 1px solid var(--mark); border-radius: 4px; color: var(--mark); font-size: 13px }
header small { margin-left: auto; color: var(--quiet); font-size: 13px }
main { max-width: 860px; margin: 24px auto; padding: 40px 56px; background: var(--paper); border: 1px solid var(--line); border-radius: 6px; overflow-wrap: anywhere }
`;

interface Page {
  title: string;
  /**
   * Plain text, shown at the right end of the header.
   */
  note: string;
  /** HTML. */
  content: string;
  /**
   * CSS that is added after the base style.
   */
  style?: string;
}

/** A page that says that it belongs to the demonstration. */
export function demoPage({ title, note, content, style = '' }: Page): Answer {
  // The policy in the head permits inline styles and nothing else: scripts, images and web fonts
  // do not load, so the content has to do without them.
  const html = `<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<meta name="viewport" content="width=device-width">
<title>${escape(title)}</title>
<style>${baseStyle}${style}</style>
</head>
<body>
<header><strong>${escape(title)}</strong><span>演示</span><small>${escape(note)}</small></header>
<main>
${content}
</main>
</body>
</html>
`;
  // Buffer.from encodes as UTF-8 by default, which is the charset that both the type and the meta
  // tag declare.
  return { bytes: Buffer.from(html), type: 'text/html; charset=utf-8' };
}
