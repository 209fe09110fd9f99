import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, type Page, test } from '@playwright/test';
import { PhotonImage } from '@silvia-odwyer/photon-node';
import JSZip from 'jszip';
import { send } from './application.ts';
import { dropFiles } from './dropFiles.ts';
import { shownChat, startWorkspaceChat } from './workspaceChat.ts';

const picture = (shade: number) =>
  new PhotonImage(new Uint8Array(1_600 * 1_200 * 4).fill(shade), 1_600, 1_200);

async function paste(page: Page, bytes: Uint8Array): Promise<void> {
  await page.getByRole('textbox', { name: '消息' }).evaluate(
    (textBox, content) => {
      const clipboardData = new DataTransfer();
      clipboardData.items.add(new File([new Uint8Array(content)], 'a.png', { type: 'image/png' }));
      textBox.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
    },
    [...bytes],
  );
}

async function countPictures(document: string): Promise<number> {
  const { files } = await JSZip.loadAsync(readFileSync(document));
  return Object.keys(files).filter((name) => /\/media\/./.test(name)).length;
}

test('shown photos and screenshots go into documents, also after a restart and in a copied chat', async () => {
  const chat = await startWorkspaceChat();
  const { application, model, project, sessionId } = chat;
  try {
    const folder = join(application.folder, '我的 照片');
    const photos = ['海边 (1).jpg', '山.jpg'].map((name) => join(folder, name));
    mkdirSync(folder);
    for (const [index, file] of photos.entries()) {
      writeFileSync(file, picture(100 + index).get_bytes_jpeg(90));
    }
    /** The files that the model was told of. */
    const known = (): string[] => {
      const { messages } = JSON.parse(model.questions.at(-1)!.body);
      const lines = JSON.stringify(messages).matchAll(/as files, for tools: (\[.*?\])\]/g);
      return Array.from(lines, ([, list]) => JSON.parse(JSON.parse(`"${list}"`))).flat();
    };
    const ask = async (wish: string, name: string, input: object) => {
      const { page } = application;
      const answer = `${wish}：好了。`;
      model.replies.push({ call: { name, input } }, { text: answer });
      await send(page, wish);
      await page.getByRole('button', { name: '允许执行' }).click();
      await expect(shownChat(page).getByText(answer)).toBeVisible();
    };

    await dropFiles(application.page, photos);
    await expect(application.page.getByRole('button', { name: /^移除/ })).toHaveCount(2);
    const markdown = photos.map((file) => `![照片](${file})`).join('\n\n');
    const document = { path: '照片.docx', markdown };
    await ask('把照片放进 Word', 'orvane-office__create_document', document);
    expect(await countPictures(join(project, '照片.docx'))).toBe(2);

    await paste(application.page, picture(200).get_bytes());
    await expect(application.page.getByRole('button', { name: /^移除/ })).toHaveCount(1);
    await send(application.page, '这是截图');
    await expect(application.page.getByText('这里是 first-model。')).toBeVisible();
    await application.restart();
    const { page } = application;
    await page.getByRole('button', { name: '周报', exact: true }).click();
    const [first, second, pasted] = known();
    expect([first, second]).toEqual(photos);
    const slides = [{ title: '截图', picture: pasted }];
    const presentation = { path: '汇报.pptx', title: '汇报', slides };
    await ask('截图放到新的一页', 'orvane-office__create_presentation', presentation);
    expect(await countPictures(join(project, '汇报.pptx'))).toBe(1);

    await page.getByRole('button', { name: '会话操作' }).click();
    await page.getByRole('menuitem', { name: '复制会话' }).click();
    await expect(shownChat(page)).not.toHaveAttribute('data-session-id', sessionId);
    await expect(shownChat(page).getByText('截图放到新的一页：好了。')).toBeVisible();
    await ask('海边那张也放到项目里', 'developer__shell', { command: `cp '${photos[0]}' .` });
    expect(readFileSync(join(project, '海边 (1).jpg'))).toEqual(readFileSync(photos[0]!));
    const [, , copied = ''] = known();
    expect(copied).not.toBe(pasted);
    expect(readFileSync(copied)).toEqual(readFileSync(pasted!));
  } finally {
    await chat.stop();
  }
});
