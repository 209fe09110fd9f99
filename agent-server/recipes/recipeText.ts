import { isMap, LineCounter, stringify, type Document, type ErrorCode } from 'yaml';
import { z } from 'zod';
import { parseForeign } from '../config/yamlFile.ts';
import { decodeText } from '../extensions/developer/textEncoding.ts';
import { type Recipe, recipeRecord } from './recipe.ts';

/** The faults that people make; the library has English words for the others. */
const faultTexts: Partial<Record<ErrorCode, string>> = {
  BAD_INDENT: '缩进与上下行不一致。',
  TAB_AS_INDENT: '缩进只能用空格，不能用制表符。',
  BLOCK_AS_IMPLICIT_KEY: '这段文字里有冒号，请给它加上引号。',
  BAD_SCALAR_START: '文字不能以这个符号开头，请给它加上引号。',
  MISSING_CHAR: '这里或前面缺少引号、括号或冒号。',
  DUPLICATE_KEY: '这个字段已经写过一次。',
  MULTIPLE_DOCS: '一个文件只能有一个工作流。',
};

/** Names the line, which the author looks for. */
function fault(line: number, reason: string): Error {
  return new Error(`第 ${line} 行有误：${reason}`);
}

/** Fails with the line of the first fault. JSON is YAML too. */
export function readDocument(text: string): { document: Document; recipe: Recipe } {
  const lineCounter = new LineCounter();
  const document = parseForeign(text, { prettyErrors: false, lineCounter, logLevel: 'error' });
  const [error] = document.errors;
  if (error) {
    const reason = faultTexts[error.code] ?? error.message;
    throw fault(lineCounter.linePos(error.pos[0]).line, reason);
  }
  if (!isMap(document.contents)) throw fault(1, '这不是工作流，缺少 title 和 description。');
  const read = recipeRecord.safeParse(document.toJS(), { error: z.locales.zhCN().localeError });
  if (read.success) return { document, recipe: read.data };
  const { path, message } = read.error.issues[0]!;
  const place = path.map((_, end) => path.slice(0, path.length - end));
  // A missing field has no line; its owner has one.
  const nodes = [...place, []].map((keys) => document.getIn(keys, true));
  const range = nodes.find((node) => hasRange(node))?.range;
  throw fault(lineCounter.linePos(range?.[0] ?? 0).line, `${path.join('.')} ${message}`);
}

function hasRange(node: unknown): node is { range: [number, number, number] } {
  return typeof node === 'object' && node !== null && 'range' in node && Array.isArray(node.range);
}

function refuseGarbled(text: string): void {
  const garbled = text.split('\n').findIndex((line) => line.includes('\ufffd'));
  if (garbled >= 0) throw fault(garbled + 1, '文件的编码不是 UTF-8，请另存为 UTF-8。');
}

/** The user's editor may have chosen another encoding. Fails for what cannot be read whole. */
export function textOfFile(bytes: Buffer): string {
  const decoded = decodeText(bytes);
  if (decoded && !decoded.encoding.isDamaged) return decoded.text;
  const text = bytes.toString();
  refuseGarbled(text);
  return text;
}

export function parseRecipe(text: string): Recipe {
  refuseGarbled(text);
  const { recipe } = readDocument(text);
  if (!recipe.instructions?.trim() && !recipe.prompt?.trim()) {
    throw fault(1, '工作流需要 instructions 或 prompt。');
  }
  return recipe;
}

export function recipeToYaml(recipe: unknown): string {
  return stringify(recipeRecord.parse(recipe), { lineWidth: 0 });
}
