import { isObject } from '../../../shared/jsonObject.ts';
import { isUserAudience } from '../../agent/activity/fileChanges.ts';
import type { JsonObject } from '../../agent/message.ts';
import { redactSecrets } from '../../../shared/secretPatterns.ts';
import {
  foreignToolTitle,
  toolShortName,
  type ToolCallStatus,
} from '../../agent/activity/toolActivity.ts';

export type WebToolKind = '搜索网页' | '打开网页' | '读取网页';

export interface WebSource {
  readonly url: string;
  /** The host without a leading "www.". */
  readonly host: string;
  readonly title: string;
}

export interface WebToolSummary {
  readonly search: boolean;
  readonly label: string;
  readonly sources: readonly WebSource[];
  /** The search worked and found nothing. */
  readonly empty: boolean;
}

const KINDS: ReadonlyMap<string, WebToolKind> = new Map([
  ['search_web', '搜索网页'],
  ['web_search', '搜索网页'],
  ['web_search_preview', '搜索网页'],
  ['brave_web_search', '搜索网页'],
  ['navigate', '打开网页'],
  ['browser_navigate', '打开网页'],
  ['open_url', '打开网页'],
  ['web_fetch', '读取网页'],
  ['fetch_url', '读取网页'],
  ['browser_snapshot', '读取网页'],
]);

const URL_LIMIT = 4_096;
const PAGE_TEXT_LIMIT = 4_096;
const RESULT_TEXT_LIMIT = 512_000;
const ITEM_LIMIT = 32;
const RESULT_LIMIT = 80;
const QUERY_LIMIT = 8;
const TEXT_LIMIT = 1_500;
const SOURCE_LIMIT = 40;

/** Addresses with one of these let their reader in; they are not to be shown. */
const SIGNED =
  /[?&#](?:signature|sig|key|code|auth|session|x-amz-signature|access_token|private_key)=/i;

export function webToolKind(name: string): WebToolKind | undefined {
  return KINDS.get(toolShortName(name).toLowerCase());
}

function shortText(value: unknown): string {
  if (typeof value !== 'string') return '';
  return redactSecrets(value.slice(0, TEXT_LIMIT)).replace(/\s+/g, ' ').trim();
}

function asRecord(value: unknown): JsonObject {
  return isObject(value) ? value : {};
}

/** A page as a source; nothing for an address that must not be shown or opened. */
function safeSourceUrl(url: unknown, title: unknown): WebSource | undefined {
  if (typeof url !== 'string' || url.length > URL_LIMIT || !/^https?:\/\//i.test(url)) {
    return undefined;
  }
  const parsed = URL.parse(url);
  if (!parsed?.hostname || parsed.username || parsed.password) return undefined;
  try {
    const plain = decodeURIComponent(parsed.href);
    if (redactSecrets(plain) !== plain || SIGNED.test(plain)) return undefined;
  } catch {
    return undefined;
  }
  const host = parsed.hostname.replace(/^www\./i, '');
  return { url: parsed.href, host, title: shortText(title) || host };
}

class Sources {
  readonly #byUrl = new Map<string, WebSource>();

  get list(): readonly WebSource[] {
    return [...this.#byUrl.values()];
  }

  add(url: unknown, title: unknown): void {
    const source = safeSourceUrl(url, title);
    if (!source || this.#byUrl.has(source.url) || this.#byUrl.size >= SOURCE_LIMIT) return;
    this.#byUrl.set(source.url, source);
  }
}

function queryText(args: JsonObject): string {
  const query = args['query'] ?? args['q'] ?? args['queries'];
  if (!Array.isArray(query)) return shortText(query);
  return query.slice(0, QUERY_LIMIT).map(shortText).filter(Boolean).join(' · ');
}

function resultListOf(value: unknown): readonly unknown[] | undefined {
  const record = asRecord(value);
  const lists = [value, record['results'], record['items'], asRecord(record['web'])['results']];
  return lists.find((list) => Array.isArray(list));
}

function parseJson(text: string): unknown {
  if (text.length > RESULT_TEXT_LIMIT) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** The page that a browser tool names before its snapshot. */
function addPage(text: string, sources: Sources): void {
  const [head = ''] = text.slice(0, PAGE_TEXT_LIMIT).split('### Snapshot');
  const url = /^- Page URL:\s*(https?:\/\/\S+)/im.exec(head)?.[1];
  if (url) sources.add(url, /^- Page Title:(.*)$/m.exec(head)?.[1]);
}

const HEADS: Readonly<Partial<Record<ToolCallStatus, (kind: WebToolKind) => string>>> = {
  success: (kind) => `已${kind}`,
  running: (kind) => `正在${kind}`,
  error: (kind) => `${kind}失败`,
};

/**
 * A web tool's call in one line, with the pages it found or read; nothing for another tool.
 * `structured` is given only for a result without content.
 */
export function summarizeWebTool(
  name: string,
  args: JsonObject,
  status: ToolCallStatus,
  contents: readonly object[],
  structured?: unknown,
): WebToolSummary | undefined {
  const kind = webToolKind(name);
  if (!kind) return undefined;
  const search = kind === '搜索网页';
  const sources = new Sources();
  let query = search ? queryText(args) : '';
  let isEmpty = false;

  const readValue = (value: unknown) => {
    const record = asRecord(value);
    if (!search) return sources.add(record['url'], record['title']);
    query ||= shortText(record['query']);
    const results = resultListOf(value);
    if (results?.length === 0) isEmpty = true;
    for (const result of results?.slice(0, RESULT_LIMIT).map(asRecord) ?? []) {
      sources.add(result['url'] ?? result['link'], result['title'] ?? result['name']);
    }
  };

  if (status === 'success') {
    for (const item of contents.slice(0, ITEM_LIMIT)) {
      if (!('type' in item && item.type === 'text' && 'text' in item)) continue;
      if (typeof item.text !== 'string' || !isUserAudience(item)) continue;
      if (search) readValue(parseJson(item.text));
      else addPage(item.text, sources);
    }
    if (sources.list.length === 0 && structured !== undefined) readValue(structured);
    // A snapshot shows whatever page the browser is at, not the one of its arguments.
    const isSnapshot = toolShortName(name).toLowerCase() === 'browser_snapshot';
    if (!search && !isSnapshot && sources.list.length === 0) {
      sources.add(args['url'], args['title']);
    }
  }

  const [first] = sources.list;
  const detail = search ? query : (first ?? safeSourceUrl(args['url'], ''))?.host;
  const foreign = foreignToolTitle(name);
  const own = HEADS[status]?.(kind) ?? kind;
  const head = foreign ? foreign + (status === 'error' ? '失败' : '') : own;
  return {
    search,
    label: detail ? `${head}：${detail}` : head,
    sources: sources.list,
    empty: isEmpty && !first,
  };
}
