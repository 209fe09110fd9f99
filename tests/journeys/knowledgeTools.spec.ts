import { expect, test } from '@playwright/test';
import JSZip from 'jszip';
import { officeFile } from '../officeFiles.ts';
import { accountButton, newestCaptcha, send } from './application.ts';
import { shownChat, startWorkspaceChat, type WorkspaceChat } from './workspaceChat.ts';

let chat: WorkspaceChat;
test.beforeEach(async () => {
  chat = await startWorkspaceChat();
});
test.afterEach(() => chat.stop());

type Answer = Record<string, any>;

/** Asks the service as the window does. */
async function ask(area: string, operation: string, payload: object): Promise<Answer> {
  const { result, error } = await chat.application.page.evaluate(
    ([where, what, data]) =>
      window.desktopBridge.orvaneWorkbenchRequest(where, what, data as object, 'demo'),
    [area, operation, payload] as const,
  );
  expect(error).toBeUndefined();
  return result as Answer;
}

async function upload(name: string, content: string | Uint8Array): Promise<string> {
  const base64 = Buffer.from(content).toString('base64');
  return (await ask('library', 'upload', { name, base64, returnCreatedId: true }))['createdId'];
}

async function allow(): Promise<void> {
  const approval = chat.application.page.getByRole('region', { name: '访问审核' });
  await approval.getByRole('button', { name: '允许执行' }).click();
}

/** Has the model call a tool and the user agree; answers what the model is told of it. */
async function callTool(name: string, input: object, agree = allow): Promise<string> {
  const { application, model } = chat;
  const said = `好了 ${model.questions.length}`;
  model.replies.push({ call: { name: `orvane-knowledge__${name}`, input } }, { text: said });
  await send(application.page, `第 ${model.questions.length} 步`);
  await agree();
  await expect(shownChat(application.page).getByText(said)).toBeVisible();
  const { messages } = JSON.parse(model.questions.at(-1)!.body) as {
    messages: { role: string; content: string }[];
  };
  return messages.findLast(({ role }) => role === 'tool')!.content;
}

const useTool = async (name: string, input: object): Promise<Answer> =>
  JSON.parse(await callTool(name, input));

test('the agent reads the library page by page, and only for the account that is signed in', async () => {
  const text = `${'长文本。'.repeat(1_999)}末尾🎉${'第二页'.repeat(900)}`;
  const longText = await upload('长文本.md', text);
  const zip = new JSZip().file('资料/评审.pptx', await officeFile('pptx'));
  const archive = await upload('评审资料.zip', await zip.generateAsync({ type: 'uint8array' }));

  const { files } = await useTool('library_list', {});
  const names = files.map(({ name }: Answer) => name);
  expect(names).toEqual(expect.arrayContaining(['评审资料.zip', '长文本.md']));
  const first = await useTool('library_read', { file_id: longText });
  const second = await useTool('library_read', { file_id: longText, offset: first['next_offset'] });
  expect([first['text'] + second['text'], second['next_offset']]).toEqual([text, null]);
  const slides = await useTool('library_read', { file_id: archive });
  expect(slides).toMatchObject({ name: '评审.pptx', format: 'pptx', pages: [{ slide: 1 }, {}] });

  const letter = { name: '说明.docx', body: '甲 & 乙\n第二段' };
  const { createdId } = await ask('library', 'createOffice', letter);
  expect(await useTool('library_read', { file_id: createdId })).toMatchObject({
    text: letter.body,
  });

  const { page, cloud } = chat.application;
  const { id } = await page.evaluate(() => window.desktopBridge.orvaneCaptcha());
  const captcha = { id, answer: await newestCaptcha(cloud) };
  await page.evaluate(
    (read) => window.desktopBridge.orvaneSignIn('demo-editor', 'orvane-demo', read),
    captcha,
  );
  await expect(accountButton(page)).toContainText('demo-editor');
  expect(await useTool('library_list', {})).toMatchObject({ total: 0 });
});

test('an edit of an enterprise document is saved once the user agrees, who is asked only once', async () => {
  const { teams } = await ask('enterprise', 'list', {});
  const [{ id: projectId, documents }] = teams[0].projects;
  const place = { projectId, documentId: documents[0].id };
  const { text, revision } = await ask('enterprise', 'document', place);
  const line = text.split('\n')[0];
  const edit = {
    project_id: place.projectId,
    document_id: place.documentId,
    revision,
    old_text: line,
    new_text: `${line}（已核对）`,
  };
  const box = chat.application.page.getByRole('dialog', {
    name: 'Orvane · 企业知识库',
  });
  const answer = (button: string) => async () => {
    await expect(box).toContainText('（已核对）');
    await box.getByRole('button', { name: button }).click();
  };
  const refused = await callTool('enterprise_knowledge_edit', edit, answer('取消'));
  expect(refused).toContain('用户取消保存。');
  expect((await ask('enterprise', 'document', place))['text']).toBe(text);
  await callTool('enterprise_knowledge_edit', edit, answer('保存修改'));
  const saved = (await ask('enterprise', 'document', place))['text'];
  expect(saved).toBe(text.replace(line, `${line}（已核对）`));
});
