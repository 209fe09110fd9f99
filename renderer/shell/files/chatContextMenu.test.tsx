import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { ChatMenuKey } from '../../../shared/bridge.ts';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { pathOfFile } from './attachmentFiles.ts';
import { type ChatMenuOptions, openChatContextMenu } from './chatContextMenu.ts';

const PIXEL =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

let offered: ChatMenuKey[] | undefined;
let choice: ChatMenuKey | null = null;
beforeEach(() => {
  offered = undefined;
  choice = null;
  bridge.getPathForFile = () => '';
  bridge.chatMenu = async (keys) => {
    offered = keys;
    return choice;
  };
});

async function showChat(options: Partial<ChatMenuOptions> = {}) {
  const handle = (event: { nativeEvent: MouseEvent }) =>
    void openChatContextMenu(event.nativeEvent, { root: '/shop', ...options });
  await renderScreen(
    <div onContextMenu={handle}>
      <div className="agent-message-bubble">
        <p>Margins fell</p>
        <a href="https://example.com/report">report</a>
        <a href="https://ann:pw@example.com/">private</a>
        <button className="ov-inline-file" data-chat-file="docs/plan.md">
          plan.md
        </button>
        <img src={PIXEL} alt="chart" width={40} height={40} />
      </div>
      <textarea aria-label="draft" />
    </div>,
  );
}

const rightClick = (name: string) => page.getByText(name).click({ button: 'right' });

const everything = {
  quote: vi.fn(),
  attach: vi.fn(),
  open: vi.fn(),
  preview: vi.fn(),
  browse: vi.fn(),
};

test.each<[string, ChatMenuKey[] | undefined]>([
  ['Margins fell', ['copy', 'quote']],
  ['report', ['copyLink', 'openLink']],
  ['plan.md', ['attach', 'preview', 'save', 'reveal', 'path']],
  // A login in the address is not handed on; the text around it can still be copied.
  ['private', ['copy', 'quote']],
])('the menu of "%s"', async (name, keys) => {
  await showChat(everything);
  await rightClick(name);
  await expect.poll(() => offered).toEqual(keys);
});

test('a selection has the menu of a text, a text field that of the platform', async () => {
  await showChat(everything);
  await page.getByLabelText('draft').click({ button: 'right' });
  getSelection()?.selectAllChildren(document.querySelector('.agent-message-bubble')!);
  await page.getByRole('img').click({ button: 'right' });
  await expect.poll(() => offered).toEqual(['copy', 'quote']);
});

test('a long message is quoted whole, also what the browser has not laid out', async () => {
  const quote = vi.fn();
  choice = 'quote';
  await renderScreen(
    <div onContextMenu={(event) => void openChatContextMenu(event, { root: '', quote })}>
      <div className="agent-message-bubble">
        <p style={{ contentVisibility: 'hidden' }}>Out of sight</p>
        <p>At the end</p>
      </div>
    </div>,
  );
  await rightClick('At the end');
  await expect.poll(() => quote.mock.calls).toEqual([['Out of sight\n\nAt the end']]);
});

test('a file of the project is attached as it is, or by its path where it cannot be read', async () => {
  const attach = vi.fn();
  choice = 'attach';
  bridge.projectFilePath = async (_root, parts, name) => ['/shop', ...parts, name].join('/');
  bridge.composerRead = async (_root, _parts, name) => {
    const bytes = new TextEncoder().encode('# Plan');
    return { name, type: 'text/markdown', bytes, path: '/shop/docs/plan.md' };
  };
  await showChat({ attach });
  await rightClick('plan.md');
  const last = () => attach.mock.lastCall?.[0] as File;
  await expect.poll(() => last()?.size).toBe(6);
  bridge.composerRead = () => Promise.reject(new Error('文件超过 16 MB'));
  await rightClick('plan.md');
  await expect.poll(() => last().size).toBe(0);
  expect(pathOfFile(last())).toBe('/shop/docs/plan.md');
});

test('an image is attached, and once it is saved it can be found again', async () => {
  const attach = vi.fn();
  bridge.orvaneSaveImage = async () => ({ canceled: false, filePath: '/home/ann/chart.png' });
  await showChat({ attach });
  const image = page.getByRole('img');

  choice = 'attach';
  await image.click({ button: 'right' });
  await expect.poll(() => attach.mock.lastCall?.[0].name).toBe('聊天图片.png');
  expect(offered).toEqual(['copyImage', 'attach', 'saveImage']);
  choice = 'saveImage';
  await image.click({ button: 'right' });
  await expect.element(image).toHaveAttribute('data-saved-path', '/home/ann/chart.png');
  choice = null;
  await image.click({ button: 'right' });
  await expect.poll(() => offered).toContain('reveal');
});
