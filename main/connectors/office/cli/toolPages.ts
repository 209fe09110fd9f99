/*
 * Filters a connector's tools and returns one page of them. A filter is first sought as a whole in
 * name, description and added Chinese words, and split into terms only if that finds nothing. The
 * page then ends by item count or by JSON length, and nextOffset leads on to the rest.
 */
import { cutText } from '../../../../shared/cutText.ts';
import { findByTerms } from '../../../../shared/searchTerms.ts';
import type { JsonObject } from '../../../../shared/jsonObject.ts';
import type { OfficeTool } from '../officeTool.ts';
import { chineseWordsOf } from './chineseWords.ts';

const MOST_ITEMS = 12;
const LONGEST_PAGE = 60_000;
const LONGEST_FILTER = 100;
const COMPACT_DESCRIPTION = 96;

interface ToolPage {
  items: (OfficeTool | Omit<OfficeTool, 'inputSchema'>)[];
  /** Counts all that match, on every page. */
  total: number;
  nextOffset?: number;
}

function compactForm({ name, description, write }: OfficeTool): Omit<OfficeTool, 'inputSchema'> {
  return { name, description: cutText(description, COMPACT_DESCRIPTION), write };
}

function matching(tools: readonly OfficeTool[], filter: unknown): OfficeTool[] {
  const wanted =
    typeof filter === 'string' ? cutText(filter.trim(), LONGEST_FILTER).toLowerCase() : '';
  const textOf = ({ name, description }: OfficeTool) =>
    `${name} ${description} ${chineseWordsOf(`${name} ${description}`)}`;
  // Without a filter, wanted is empty and every tool matches.
  const found = tools.filter((tool) => textOf(tool).toLowerCase().includes(wanted));
  // An agent that does not know the names yet asks with several words.
  if (found.length === 0) return findByTerms(tools, wanted, textOf);
  const named = found.filter(({ name }) => name.toLowerCase() === wanted);
  return [...named, ...found.filter((tool) => !named.includes(tool))];
}

export function pageOfficeTools(
  tools: readonly OfficeTool[],
  { filter, offset, compact }: JsonObject,
): ToolPage {
  const found = matching(tools, filter);
  // A fraction, a text or a missing offset starts at 0, as does a negative one.
  const start = Number.isSafeInteger(offset) ? Math.max(0, Number(offset)) : 0;
  const items: ToolPage['items'] = [];
  let length = 0;
  for (const tool of found.slice(start, start + MOST_ITEMS)) {
    const item = compact === true ? compactForm(tool) : tool;
    length += JSON.stringify(item).length;
    // The first item stays whatever its length; an empty page would repeat the same offset
    // forever.
    if (items.length > 0 && length > LONGEST_PAGE) break;
    items.push(item);
  }
  const nextOffset = start + items.length;
  return { items, total: found.length, ...(nextOffset < found.length && { nextOffset }) };
}
