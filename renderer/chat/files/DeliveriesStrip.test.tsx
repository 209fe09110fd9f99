/*
 * Draws the strip in a browser page while `bridge.previewSize` is replaced, so each test decides
 * which files exist and how large they are. A run is played by drawing the strip with `running`
 * true and then again with false. The tests then read the text of the cards and the calls that the
 * mocked file context recorded.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { ChatFileContext } from '../../shell/files/chatFiles.ts';
import { createNotice } from '../../agent/message.ts';
import type { GeneratedImage } from '../messages/generatedImages.ts';
import { DeliveriesStrip } from './DeliveriesStrip.tsx';
import { TurnFilesScope } from './TurnFilesScope.tsx';

/** A turn that links to each file of `sizes`; one without a size is gone. */
function turnWith(sizes: Record<string, number | undefined>, images: GeneratedImage[] = []) {
  // `??` lets a size of 0 through as a real size; only a name without a size rejects.
  bridge.previewSize = async (_root, _parts, name) =>
    sizes[name] ?? Promise.reject(new Error('ENOENT'));
  const files = { root: '/project', open: vi.fn(), openDocument: vi.fn(), browse: vi.fn() };
  const text = Object.keys(sizes)
    .map((name) => `[${name}](${name})`)
    .join(' ');
  // Both flags are parameters, so that a test can redraw the same tree and the strip keeps its
  // state between the two drawings.
  const view = (running: boolean, latest = true) => (
    <ChatFileContext value={files}>
      <TurnFilesScope messages={[]} images={images}>
        <DeliveriesStrip messages={[]} {...{ text, running, latest, images }} />
      </TurnFilesScope>
    </ChatFileContext>
  );
  return { files, view };
}

/**
 * The space after 打开 matters: it matches the labels of file cards and leaves out the button that
 * expands the list.
 */
const cards = () =>
  page
    .getByRole('button', { name: /^打开 / })
    .elements()
    .map((card) => card.textContent.trim());

test('the first file and one office document of each kind are listed; the rest on request', async () => {
  // `gone.pptx` cannot be measured and is not counted, which leaves four. `d.pdf` waits behind the
  // button because `b.pdf` already stands for its kind. The size 3e6 is 3,000,000 / 1,048,576 =
  // 2.86, shown as 2.9 MB.
  const { files, view } = turnWith({
    'a.csv': 12,
    'gone.pptx': undefined,
    'b.pdf': 2_048,
    'c.docx': 3e6,
    'd.pdf': 1,
  });
  await renderScreen(view(false));
  await expect
    .poll(cards)
    .toEqual([
      'a.csv表格 · 本地 · 12 B打开',
      'b.pdfPDF · 本地 · 2.0 KB打开',
      'c.docxWord · 本地 · 2.9 MB打开',
    ]);
  await page.getByRole('button', { name: '查看所有产物 (4)' }).click();
  // The strip was never drawn as running, so nothing has opened by itself.
  expect([cards().length, files.openDocument.mock.calls]).toEqual([4, []]);
});

test.each([
  [true, ['b.md', 'a.docx']],
  [false, []],
])(
  'documents open once, when the run of the latest turn ends (latest: %s)',
  async (latest, opened) => {
    // Five files of which two may open: one is empty, one is a single byte over 16 MiB, and the
    // video is no document. `b.md` is expected before `a.docx`, although the answer links to them
    // the other way round.
    const { files, view } = turnWith({
      'a.docx': 5,
      'empty.txt': 0,
      'huge.pdf': 2 ** 24 + 1,
      'b.md': 5,
      'c.mp4': 5,
    });
    const screen = await renderScreen(view(true));
    expect(cards()).toEqual([]);
    await screen.rerender(view(false, latest));
    await expect.element(page.getByText('Word · 本地 · 5 B')).toBeVisible();
    // Drawing the ended run once more must not open the documents a second time.
    await screen.rerender(view(false, latest));
    expect(files.openDocument.mock.calls.flat()).toEqual(opened);
  },
);

test('a picture that the chat holds is not repeated, and opens even when its file is gone', async () => {
  // `filePath` lies under the root `/project`, which is how this picture is matched to the link
  // `a.png`.
  const held = {
    type: 'image',
    data: 'AA==',
    mimeType: 'image/png',
    requestId: 'c',
    filePath: '/project/a.png',
    screenshot: false,
  } as const;
  const { files, view } = turnWith({ 'a.png': undefined, 'b.pdf': 1 }, [held]);
  await renderScreen(view(false));
  await expect.element(page.getByText('PDF · 本地 · 1 B')).toBeVisible();
  await page.getByRole('button', { name: '打开 a.png（图片）' }).click();
  // The card passes only the path; the data URL is added by the scope around the strip.
  expect(files.open.mock.calls).toEqual([['a.png', 'data:image/png;base64,AA==']]);
  // An inline picture would carry the same attribute as the card and make this two.
  expect(document.querySelectorAll('[data-chat-file="a.png"]')).toHaveLength(1);
});

test('what an answer only names is a product when it can be measured, what it links to always is', async () => {
  const text =
    '用 `Node.js` 运行 `python app.py`，见 `package.json`、`/etc/说明.md` 和[报告](报告.docx)。';
  const strip = (root: string) => (
    <ChatFileContext value={{ root, open: () => {}, browse: () => {} }}>
      <DeliveriesStrip messages={[]} text={text} running={false} latest images={[]} />
    </ChatFileContext>
  );
  // A closed folder says nothing about a file, so the linked report stays, without a size. In the
  // open folder the report is known to be missing and goes, while `package.json` gets a size and
  // appears.
  bridge.previewSize = async (root, _parts, name) => {
    if (root === '/closed') throw new Error('The folder is not open.');
    return name === 'package.json' ? 2_048 : Promise.reject(new Error('ENOENT'));
  };
  const { rerender } = await renderScreen(strip('/closed'));
  await expect.poll(cards).toEqual(['报告.docxWord打开']);
  await rerender(strip('/project'));
  await expect.poll(cards).toEqual(['package.json代码与配置 · 本地 · 2.0 KB打开']);
});

test('a file that an answer names and that was there before the turn neither opens nor counts', async () => {
  const begin = createNotice('a', '');
  // `created` is in seconds: one file was changed an hour before the turn, the other a second
  // after it began.
  const changes = { 'README.md': begin.created - 3_600, '周报.md': begin.created + 1 };
  // `since` is in milliseconds, hence the factor; `null` stands for a file that has not changed
  // since then.
  bridge.previewSize = async (_root, _parts, name, since = 0) =>
    changes[name as keyof typeof changes] * 1_000 < since ? null : 5;
  const files = { root: '/project', open: vi.fn(), openDocument: vi.fn(), browse: vi.fn() };
  const view = (running: boolean) => (
    <ChatFileContext value={files}>
      <DeliveriesStrip
        messages={[begin]}
        text="照 `README.md` 写好了 `周报.md`。"
        running={running}
        latest
        images={[]}
      />
    </ChatFileContext>
  );
  const screen = await renderScreen(view(true));
  await screen.rerender(view(false));
  await expect.poll(cards).toEqual(['周报.md文本 · 本地 · 5 B打开']);
  await expect.poll(() => files.openDocument.mock.calls.flat()).toEqual(['周报.md']);
});
