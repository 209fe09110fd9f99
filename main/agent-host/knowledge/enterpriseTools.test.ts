/*
 * Exercises the three enterprise tools through their public entry point, with an in-memory service
 * and a stubbed confirmation in place of the real access. The run helper returns the tool's result
 * together with the text shown to the user and the data that was saved, so that a test can compare
 * all three.
 */
import { expect, test, vi } from 'vitest';
import { isEnterpriseKnowledgeTool, runEnterpriseKnowledgeTool } from './enterpriseTools.ts';

type Args = Record<string, unknown>;

/**
 * Repeats one hex digit in groups of 8, 4, 4, 4 and 12, which gives a well-formed UUID that is
 * easy to tell apart.
 */
const id = (digit: string) => [8, 4, 4, 4, 12].map((count) => digit.repeat(count)).join('-');
const PRODUCTS = id('a');
const SERVICE = id('b');
const DOCUMENT = id('c');

/**
 * Titles are numbered from 1, and all documents share one id.
 */
function project(name: string, projectId: string, documents: number) {
  const titles = Array.from({ length: documents }, (_, index) => `${name} ${index + 1}`);
  return { id: projectId, name, documents: titles.map((title) => ({ id: DOCUMENT, title })) };
}

/**
 * The counts sit on both sides of the page length of 30: 31 documents leave a second page, exactly
 * 30 do not. The roles differ so that editing can be allowed in one team and refused in the other.
 */
const teams = [
  { name: '示例科技', role: 'editor', projects: [project('产品资料', PRODUCTS, 31)] },
  { name: '合作方', role: 'reader', projects: [project('客服话术', SERVICE, 30)] },
];
const document = { title: '退货', source: '手册', text: '七天内可退。运费自理。', revision: 'r1' };
const edits = { project_id: PRODUCTS, document_id: DOCUMENT, revision: 'r1' };

/**
 * saved and detail stay undefined when the tool never got as far as saving or asking.
 */
async function run(name: string, args: Args, { text = document.text, confirms = true } = {}) {
  if (!isEnterpriseKnowledgeTool(name)) throw new Error(`${name} is no such tool`);
  const saved = vi.fn<(data: Args) => void>();
  const confirm = vi.fn(async (_detail: string) => confirms);
  const request = async (action: string, data: Args) => {
    if (action === 'edit') return saved(data);
    return action === 'list' ? { teams } : { ...document, text };
  };
  const result: Args = { ...(await runEnterpriseKnowledgeTool(name, args, { request, confirm })) };
  return { result, detail: confirm.mock.calls[0]?.[0], saved: saved.mock.calls[0]?.[0] };
}

const list = async (args: Args) => {
  const { items, next_offset } = (await run('enterprise_knowledge_list', args)).result;
  return { items: items as object[], next: next_offset };
};

test('bases and their documents are listed page by page', async () => {
  // Matches across the space between team and project name, after the leading blank is trimmed.
  const bases = await list({ query: ' 科技 产品' });
  const base = { project_id: PRODUCTS, project: '产品资料', team: '示例科技', role: 'editor' };
  expect(bases).toEqual({ items: [base], next: null });
  const documents = await list({ project_id: PRODUCTS.toUpperCase() });
  expect([documents.items.length, documents.next]).toEqual([30, 30]);
  expect(documents.items[0]).toEqual({ document_id: DOCUMENT, title: '产品资料 1' });
  expect(await list({ project_id: SERVICE, offset: 30 })).toEqual({ items: [], next: null });
});

test('an edit shows what changes and saves it only when the user agrees', async () => {
  const change = { ...edits, old_text: '七天', new_text: '' };
  const { result, detail, saved } = await run('enterprise_knowledge_edit', change);
  // Deleting text is shown with an explicit marker, so the user does not face an empty section.
  expect(detail).toBe('示例科技 / 产品资料 / 退货\n\n替换前\n七天\n\n替换后\n（空）');
  expect(saved).toMatchObject({ revision: 'r1', source: '手册', text: '内可退。运费自理。' });
  expect(result).toMatchObject({ title: '退货', updated: true });
  // The dialog text must hold the whole replacement, uncut, down to the emoji at its end.
  const long = { ...edits, old_text: '七天', new_text: `${'x'.repeat(9_000)}🎉` };
  expect((await run('enterprise_knowledge_edit', long)).detail).toMatch(/\nx{9000}🎉$/);
  const refused = run('enterprise_knowledge_edit', change, { confirms: false });
  await expect(refused).rejects.toThrow('用户取消保存。');
});

// Each row gets past the checks that come before the one it names. In the last row the fragment of
// 24000 characters is accepted by itself, but replacing one of the 11 original characters makes
// 24010, which is too long for the document.
test.each<[string, Args, string]>([
  ['list', { query: 'a'.repeat(201) }, '搜索词最多 200 字。'],
  ['list', { offset: -1 }, '请使用列表返回的分页位置。'],
  ['list', { project_id: 'a' }, '请使用企业知识库列表返回的项目标识。'],
  ['list', { project_id: id('d') }, '找不到此企业项目或当前账号无权访问。'],
  ['read', { project_id: PRODUCTS }, '请使用企业知识库列表返回的文档标识。'],
  ['edit', { ...edits, project_id: SERVICE }, '当前账号只有查看权限，请联系企业管理员。'],
  ['edit', { ...edits, revision: 'r0' }, '文档版本已变化，请重新读取后再修改。'],
  ['edit', { ...edits, old_text: ' ' }, '请提供文档中需要替换的原文。'],
  ['edit', { ...edits, old_text: '七' }, '新正文片段过长或无效。'],
  ['edit', { ...edits, old_text: '。', new_text: '' }, '原文须在当前正文中唯一匹配'],
  ['edit', { ...edits, old_text: '八天', new_text: '' }, '原文须在当前正文中唯一匹配'],
  ['edit', { ...edits, old_text: '七天', new_text: '七天' }, '新旧正文相同。'],
  ['edit', { ...edits, old_text: document.text, new_text: ' ' }, '保存后的正文需包含内容'],
  ['edit', { ...edits, old_text: '七', new_text: 'a'.repeat(24_000) }, '最多 24000 字。'],
])('%s with %j is refused', async (tool, args, reason) => {
  await expect(run(`enterprise_knowledge_${tool}`, args)).rejects.toThrow(reason);
});

// "aa" occurs in "xaaay" at positions 1 and 2. A search that resumed after the first match would
// miss the second.
test('two places that overlap are no single place', async () => {
  const change = { ...edits, old_text: 'aa', new_text: 'b' };
  const edit = run('enterprise_knowledge_edit', change, { text: 'xaaay' });
  await expect(edit).rejects.toThrow('原文须在当前正文中唯一匹配');
});
