/*
 * Checks titles and bodies and builds the payload of a new draft, for the page and for agents
 * alike. A body is measured twice: as plain text against the caller's limit, then as HTML, because
 * the markup adds length.
 */
import { plainTextToArticleHtml, trimmedText } from '../weChatTexts.ts';

const LONGEST_HTML = 20_000;

export const checkTitle = (title: unknown): string =>
  trimmedText(title, 64, '公众号标题需为 1 至 64 字。');

export function articleHtml(
  body: unknown,
  maximum: number,
  tooLong = '公众号正文排版后超出草稿接口长度限制，请缩短正文。',
): string {
  const text = trimmedText(body, maximum, `公众号正文需为 1 至 ${maximum} 字。`);
  const html = plainTextToArticleHtml(text);
  // `Array.from` counts code points, so a simple emoji counts as one, not two. 19,999 passes and
  // 20,000 is refused.
  if (Array.from(html).length < LONGEST_HTML) return html;
  throw new Error(tooLong);
}

export interface DraftArticle {
  title: string;
  content: string;
  thumb_media_id: string;
}

export const draftPayload = (article: DraftArticle) => ({
  articles: [{ article_type: 'news', ...article }],
});
