/*
 * Offers a search over the articles that lie beside the code. The article files are cut at their
 * headings on the first search and then kept, and each checked question goes to searchPieces with
 * them.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { ok, Refusal, type Route, textOf } from '../contract.ts';
import { searchPieces } from './pieces.ts';

const MOST_HITS = 20;

/** Each is a file in `articles/`. */
const libraries = [
  ['tables', '表格与数据'],
  ['documents', '文档与演示'],
  ['videos', '短视频'],
  ['shops', '网店经营'],
  ['agents', '智能体'],
] as const;

/** Every heading begins an article. */
function readArticles(file: string, library: string) {
  const text = readFileSync(join(import.meta.dirname, 'articles', `${file}.md`), 'utf8');
  // Splits only at a single `#` that begins a line, so `##` headings stay within their article.
  // The first line becomes the title. The empty part before a heading at the top of the file is
  // dropped.
  return text.split(/^# /m).flatMap((article) => {
    const [title = '', ...lines] = article.trim().split('\n');
    return title ? [{ title, source: '演示知识中心', library, text: lines.join('\n').trim() }] : [];
  });
}

/**
 * Keeping the same objects also matters to searchPieces, which remembers its index by object.
 * Changed files are seen only after a restart.
 */
let read: ReturnType<typeof readArticles> | undefined;
const allArticles = () => (read ??= libraries.flatMap(([file, name]) => readArticles(file, name)));

export function knowledgeRoutes(): Route[] {
  return [
    {
      method: 'POST',
      path: /^\/orvane\/knowledge\/search$/,
      credential: 'access',
      answer: ({ body }) => {
        const query = textOf(body['query']).trim();
        // A missing limit means 5, and the text "3" counts as 3. Other text becomes NaN, which the
        // integer check refuses.
        const limit = Number(body['limit'] ?? 5);
        if (!query || query.length > 500)
          throw new Refusal(400, '请输入 1–500 个字符的检索关键词。');
        if (!Number.isInteger(limit) || limit < 1 || limit > MOST_HITS) {
          throw new Refusal(400, '检索数量无效。');
        }
        return ok({ hits: searchPieces(allArticles(), query, limit) });
      },
    },
  ];
}
