/*
 * Turns plain requests in Chinese or English into a shell, file or search call, or into an answer
 * worked out on the spot. Each entry tests the text with its own pattern and returns undefined to
 * pass it on. The patterns overlap, so the order of the array decides: creating a file comes
 * before reading one, and reading a named file before listing the folder.
 */
import type { AttachedFile } from '../sessions/visibleText.ts';
import type { Ability } from './ability.ts';
import { calculate } from './arithmetic.ts';

/** A path in quotes may hold blanks. */
const PATH = String.raw`(?:["“'‘「](?<quoted>[^"“”'‘’「」\x60\n]*[./][^"“”'‘’「」\x60\n]+)["”'’」]|(?<path>[^\s"“”'‘’「」\x60，。：:？?]*(?:\.[a-z0-9]{1,8}|\/[^\s"“”'‘’「」\x60，。：:？?]+)))`;
/**
 * The first group needs a verb before the backticks; the second takes a text that is one
 * backticked command.
 */
const command = /(?:运行|执行|跑一下|\brun\b|\bexecute\b)[^`]*`([^`]+)`|^`([^`]+)`$/i;
/**
 * The content runs to the end of the text, over line breaks too, and may itself name a file.
 */
const created = new RegExp(
  String.raw`(?:新建|创建|建一个|写一个|\bcreate\b|\bwrite\b)[^]*?${PATH}[^]*?(?:内容[是为]?|写上|写入|\bwith(?: the)?(?: text| content)?|\bcontaining\b|\bsaying\b)\s*[:：]?\s*(?<content>[^]+)$`,
  'i',
);
const read = new RegExp(
  String.raw`(?:读取|读一下|阅读|打开|查看|看看|总结|概括|\bread\b|\bopen\b|\bshow\b|\bsummari[sz]e\b)[^]*?${PATH}`,
  'i',
);
/**
 * The lazy group leaves a closing quote and the last punctuation mark outside: `find files named
 * report?` searches for `report`.
 */
const search =
  /(?:搜索|查找|找一下|\bsearch(?: for)?\b|\bfind\b)\s*(?:文件|内容|files?(?: for| named| containing)?)?\s*[:：]?\s*["“'‘「]?([^"”'’」\n]+?)["”'’」]?\s*[。.?？]?$/i;
const list =
  /(?:列出|列一下|看看|显示|有(?:哪些|什么))[^]*(?:文件|目录)|(?:文件夹|目录)[^]*(?:有(?:哪些|什么)|内容)|\b(?:list|show|what|which)\b[^]*\b(?:files?|folder|directory)\b|^ls$/i;
const clock =
  /(?:现在|今天|当前)[^]*(?:几点|时间|日期|几号|星期|周几)|几点了|\bwhat(?:'s| is)? (?:the )?(?:time|date|day)\b/i;
const quote = /附件|文档|文件|引用|总结|概括|\b(?:attach|document|quote|summar)/i;

const QUOTE_LENGTH = 300;

function quoteFiles(files: readonly AttachedFile[]): string {
  return files
    .map(({ name, text = '' }) => {
      // The cut and the ellipsis both go by the trimmed text, so blanks at its end never count as
      // more to read.
      const start = text.trim().slice(0, QUOTE_LENGTH);
      if (!start) return `附件「${name}」只给出了位置，没有正文。`;
      const rest = text.trim().length > start.length ? '…' : '';
      // Each line needs its own mark, or the quote would end at the first line break.
      return `附件「${name}」的开头是：\n\n> ${start.replace(/\n/g, '\n> ')}${rest}`;
    })
    .join('\n\n');
}

export const basicAbilities: readonly Ability[] = [
  {
    example: '运行反引号里的命令，例如：运行 `ls -l`',
    recognise(text) {
      const match = command.exec(text);
      const line = match?.[1] ?? match?.[2];
      return line === undefined
        ? undefined
        : { tool: 'developer__shell', input: { command: line } };
    },
  },
  {
    example: '新建文件，例如：新建 note.txt，内容是：你好',
    recognise(text) {
      // Only one of the two path groups can match, so the default brings in the quoted one;
      // without a match all three stay undefined.
      const { quoted, path = quoted, content } = created.exec(text)?.groups ?? {};
      return path && content ? { tool: 'developer__write', input: { path, content } } : undefined;
    },
  },
  {
    example: '引用附件的开头',
    recognise(text, files) {
      // Files sent without a word are quoted; with a text, it must speak of them, or later
      // abilities get their turn.
      if (files.length === 0 || (text && !quote.test(text))) return;
      return { say: quoteFiles(files) };
    },
  },
  {
    example: '读取文件的前几行，例如：读取 note.txt',
    recognise(text) {
      const { quoted, path = quoted } = read.exec(text)?.groups ?? {};
      return path ? { tool: 'developer__read_file', input: { path, limit: 20 } } : undefined;
    },
  },
  {
    example: '列出工作文件夹，例如：列出文件夹',
    recognise: (text) =>
      list.test(text) ? { tool: 'developer__tree', input: { path: '.' } } : undefined,
  },
  {
    example: '搜索文件，例如：搜索 会议记录',
    recognise(text) {
      const pattern = search.exec(text)?.[1];
      return pattern
        ? { tool: 'developer__search_files', input: { pattern, path: '.' } }
        : undefined;
    },
  },
  {
    example: '算术，例如：12 * (3 + 4)',
    recognise(text) {
      const found = calculate(text);
      return found && { say: `${found.expression} = ${found.result}` };
    },
  },
  {
    example: '日期和时间',
    recognise(text) {
      if (!clock.test(text)) return;
      const now = new Date().toLocaleString('zh-CN', { dateStyle: 'full', timeStyle: 'short' });
      return { say: `现在是${now}。` };
    },
  },
];
