import { isMap, LineCounter, parseDocument, stringify, type Document } from 'yaml';
import { z } from 'zod';
import { type Recipe, recipeRecord } from './recipe.ts';

/** Names the line, which the author looks for. */
function fault(line: number, reason: string): Error {
  return new Error(`第 ${line} 行有误：${reason}`);
}

/** Fails with the line of the first fault. JSON is YAML too. */
export function readDocument(text: string): { document: Document; recipe: Recipe } {
  const lineCounter = new LineCounter();
  const document = parseDocument(text, { prettyErrors: false, lineCounter, logLevel: 'error' });
  const [error] = document.errors;
  if (error) throw fault(lineCounter.linePos(error.pos[0]).line, error.message);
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

export function parseRecipe(text: string): Recipe {
  const { recipe } = readDocument(text);
  if (!recipe.instructions?.trim() && !recipe.prompt?.trim()) {
    throw fault(1, '工作流需要 instructions 或 prompt。');
  }
  return recipe;
}

export function recipeToYaml(recipe: unknown): string {
  return stringify(recipeRecord.parse(recipe), { lineWidth: 0 });
}
