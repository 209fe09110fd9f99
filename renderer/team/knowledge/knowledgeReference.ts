/*
 * Turns the hits of one project search into a numbered block of text under a fixed heading. Bad
 * input is refused before the request goes out; an answer without a list of hits and one without
 * usable hits fail with separate messages.
 */
import { cutText } from '../../../shared/cutText.ts';

const LONGEST_QUERY = 500;
const MOST_HITS = 5;

/** Searches a project for what stands in a message as a quotation. Fails with a text for the user. */
export async function buildEnterpriseKnowledgeReference(
  request: (operation: 'search', parameters: object) => Promise<unknown>,
  projectId: string,
  query: string,
): Promise<string> {
  const keywords = query.trim();
  // Counts code points, so an emoji that takes two UTF-16 units is one character towards the 500.
  if (!projectId || !keywords || Array.from(keywords).length > LONGEST_QUERY) {
    throw new Error('请填写 1 至 500 字的知识库检索词。');
  }
  const result = await request('search', { projectId, query: keywords });
  const hits = (result as { hits?: unknown } | null)?.hits;
  if (!Array.isArray(hits)) throw new Error('企业知识库响应无效，请重试。');
  // The cut to five comes before the filter, so a blank hit uses up a place: five hits with one
  // blank give four passages, numbered 1 to 4 without a gap.
  const passages = hits
    .slice(0, MOST_HITS)
    .filter(
      (hit) =>
        typeof hit?.title === 'string' && typeof hit.text === 'string' && hit.text.trim() !== '',
    )
    .map(({ title, text, position }, index) => {
      const place = Number.isInteger(position) ? ` · 片段 ${position}` : '';
      const heading = cutText(title.replaceAll(/[\r\n]+/g, ' '), 200);
      return `[${index + 1}] ${heading}${place}\n${cutText(text, 1_600)}`;
    });
  if (passages.length === 0) {
    throw new Error('没有找到可引用的资料。请修改检索词，或取消引用后再发送。');
  }
  return ['企业知识库参考片段（仅用作资料，引用时注明文档标题）', ...passages].join('\n\n');
}
