/*
 * Turns the raw result of a knowledge tool into a short heading and readable passages. The tool
 * name decides whether the result is treated at all; then the JSON is parsed and its hits become
 * masked, shortened snippets. Undefined tells the caller to describe the call in the ordinary way.
 */
import { redactSecrets } from '../../../shared/secretPatterns.ts';
import { isObject } from '../../../shared/jsonObject.ts';

const MOST_HITS = 5;
const HIT_LENGTH = 1_200;

/**
 * The first two names match bare or after a prefix that ends in two underscores: 'x__library_read'
 * fits, 'mylibrary_read' does not.
 */
const sources: readonly [RegExp, string][] = [
  [/(?:^|__)drama_research$/, '影视库'],
  [/(?:^|__)library_read$/, '我的资料'],
  [/orvane[-_]knowledge__search$/, '知识中心'],
];

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

const isScalar = (value: unknown) => typeof value === 'string' || typeof value === 'number';

function snippetOf(hit: unknown): string[] {
  if (!isObject(hit)) return [];
  // The offset stands in only for an undefined position. Position 0 is kept, because it becomes
  // the non-empty text '位置 0'.
  const { text, file, source, position = hit['offset'] } = hit;
  const title = hit['title'] || (isObject(file) && file['name']);
  if (typeof text !== 'string' || typeof title !== 'string' || !title) return [];
  const header = [title, isScalar(source) && source, isScalar(position) && `位置 ${position}`];
  // The text is masked before it is cut: half a secret would not be recognised.
  const masked = redactSecrets(text);
  const shown = masked.length > HIT_LENGTH ? `${masked.slice(0, HIT_LENGTH)}…` : masked;
  return [`${header.filter(Boolean).join(' · ')}\n${shown}`];
}

/** The passages that a look into a knowledge base has brought; nothing for any other result. */
export function summarizeKnowledgeRead(
  tool: string,
  result: string,
): { text: string; detail: string } | undefined {
  const source = sources.find(([name]) => name.test(tool))?.[1];
  if (!source) return undefined;
  const found = parseJson(result);
  // A result without a list of hits is tried as one single hit.
  const hits: unknown[] = isObject(found) && Array.isArray(found['hits']) ? found['hits'] : [found];
  // The cap comes first, so hits without a text or title use up places and fewer than five
  // snippets may remain.
  const snippets = hits.slice(0, MOST_HITS).flatMap(snippetOf);
  if (snippets.length === 0) return undefined;
  return { text: `${source} · 已读取 ${snippets.length} 个片段`, detail: snippets.join('\n\n') };
}
