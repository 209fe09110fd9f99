import { type MentionItem, rankOfKind } from './mentionItems.ts';

const WORD_BREAKS = '/_-.';

/** How well the letters of `query` are found in `text`, in their order; -1 when one is missing. */
export function scoreFuzzyMatch(query: string, text: string): number {
  if (!query) return 0;
  const wanted = query.toLowerCase();
  const found = text.toLowerCase();
  let score = 0;
  let matched = 0;
  let run = 0;
  for (let place = 0; place < found.length && matched < wanted.length; place += 1) {
    if (found[place] !== wanted[matched]) {
      run = 0;
      continue;
    }
    matched += 1;
    run += 1;
    score += 3 * run;
    const before = found[place - 1];
    if (before === undefined || WORD_BREAKS.includes(before)) score += 10;
    if (before === undefined || before === '/') score += 15;
  }
  if (matched < wanted.length) return -1;
  if (found.includes(wanted)) score += 20;
  if (found.slice(found.lastIndexOf('/') + 1).includes(wanted)) score += 25;
  return score - 0.05 * found.length;
}

const { compare } = new Intl.Collator('zh-CN');

function compareNames(first: MentionItem, second: MentionItem): number {
  return (
    rankOfKind(first.itemType) - rankOfKind(second.itemType) || compare(first.name, second.name)
  );
}

/** What lies in the folder itself has a depth of 1; agents lie nowhere. */
const depthOf = ({ itemType, relativePath }: MentionItem) =>
  itemType === 'Agent' ? 0 : relativePath.split('/').length;

/** What is added to the score at each depth, from 0 on. */
const NEARNESS = [100, 50, 30, 15];

function scoreOf(item: MentionItem, query: string): number {
  const { itemType, name, relativePath, extra } = item;
  // All full paths begin with the same folder, whose letters would match almost anything.
  const texts = itemType === 'Agent' ? [name, extra] : [name, relativePath];
  const score = Math.max(...texts.map((text) => scoreFuzzyMatch(query, text)));
  return score > 0 ? score + (NEARNESS[depthOf(item)] ?? 0) : score;
}

/** What lies nearest first; with a query what matches it best. */
export function orderMentions(items: readonly MentionItem[], query: string): MentionItem[] {
  const wanted = query.trim();
  if (!wanted) {
    return items.toSorted((a, b) => depthOf(a) - depthOf(b) || compareNames(a, b));
  }
  return items
    .map((item) => ({ item, score: scoreOf(item, wanted) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) =>
      Math.abs(a.score - b.score) < 1 ? compareNames(a.item, b.item) : b.score - a.score,
    )
    .map(({ item }) => item);
}

/** Skills, then commands, then workflows. Who types a whole name and presses Enter gets that one. */
export function orderCommands(items: readonly MentionItem[], query: string): MentionItem[] {
  const wanted = query.trim().toLowerCase();
  const isNamed = ({ relativePath }: MentionItem) => relativePath.toLowerCase() === wanted;
  return items
    .filter(({ name, relativePath, extra }) =>
      `${name} ${relativePath} ${extra}`.toLowerCase().includes(wanted),
    )
    .sort(
      (a, b) =>
        Number(isNamed(b)) - Number(isNamed(a)) || rankOfKind(a.itemType) - rankOfKind(b.itemType),
    );
}
