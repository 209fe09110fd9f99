import JSZip from 'jszip';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { ToastContainer } from '../../shell/toasts/ToastContainer.tsx';
import { filesFromClipboard } from '../../shell/files/attachmentFiles.ts';
import { keptFiles } from './droppedFiles.ts';
import { useAttachmentDropSurface } from './dropSurface.ts';
import { useFileDrop } from './useFileDrop.ts';

const intake = keptFiles('test');
const filesNow = () => intake.files.get();

function Composer() {
  const { droppedFiles, addDroppedFiles } = useFileDrop('test');
  const surface = useAttachmentDropSurface((files) => void addDroppedFiles(files));
  return (
    <section aria-label="composer" {...surface}>
      <textarea />
      {droppedFiles.map(({ id, name }) => (
        <p key={id}>{name}</p>
      ))}
    </section>
  );
}

beforeEach(async () => {
  const pathOf = ({ name }: File) => (name.startsWith('pasted') ? '' : `/home/${name}`);
  bridge.getPathForFile = pathOf;
  bridge.getPathsForFiles = (files) => files.map(pathOf);
  await renderScreen([<Composer key="composer" />, <ToastContainer key="toasts" />]);
});
afterEach(() => {
  intake.clear();
  vi.restoreAllMocks();
});

function pictures(count: number, type = 'image/png'): File[] {
  return Array.from({ length: count }, (_, index) => new File(['x'], `p${index}`, { type }));
}

function drag(type: string, content: readonly File[] | string): DragEvent {
  const dataTransfer = new DataTransfer();
  if (typeof content === 'string') dataTransfer.setData('text/plain', content);
  else for (const file of content) dataTransfer.items.add(file);
  const event = new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true });
  page.getByRole('textbox').element().dispatchEvent(event);
  return event;
}

test('each kind of file is taken as its message needs it', async () => {
  const canvas = new OffscreenCanvas(4, 4);
  canvas.getContext('2d');
  const zip = new JSZip();
  zip.file('word/document.xml', '<d><p><t>正文</t></p></d>');
  drag('drop', [
    new File([await canvas.convertToBlob()], 'pasted.png', { type: 'image/png' }),
    new File([await zip.generateAsync({ type: 'arraybuffer' })], 'a.docx'),
    new File(['x'], 'b.zip'),
    new File(['x'], 'c.mp4', { type: 'video/mp4' }),
    new File(['x'], 'pasted.zip'),
    // What cannot be read here: Chinese Excel's encoding, a long table, other programs' pictures.
    new File([Uint8Array.of(0xc8, 0xd5, 0xc6, 0xda)], 'd.csv'),
    new File(['x'.repeat(400_000)], 'e.csv'),
    new File(['8BPS'], 'f.psd', { type: 'image/vnd.adobe.photoshop' }),
    new File([], 'g.mov'),
    new File([' '], 'pasted.txt'),
  ]);
  // This comes first: the toast may be gone before the documents are read.
  await expect.element(page.getByText('无法读取文件路径，请从本机选择文件')).toBeVisible();
  await expect.element(page.getByText('pasted.zip')).toBeVisible();
  await expect.poll(() => filesNow().filter((file) => file.isLoading)).toEqual([]);
  const taken = filesNow().map(({ name, path, dataUrl, documentText, error }) => [
    name,
    path,
    dataUrl?.slice(0, 15) ?? documentText ?? error,
  ]);
  expect(taken).toEqual([
    ['pasted.png', '', 'data:image/jpeg'],
    ['a.docx', '/home/a.docx', '正文'],
    ['b.zip', '/home/b.zip', undefined],
    ['c.mp4', '', undefined],
    ['d.csv', '/home/d.csv', undefined],
    ['e.csv', '/home/e.csv', undefined],
    ['f.psd', '/home/f.psd', undefined],
    ['g.mov', '/home/g.mov', undefined],
    ['pasted.txt', '', '未读到有效文本，请检查文件。'],
  ]);
  const media = filesNow().filter(({ isImage, isVideo }) => isImage || isVideo);
  expect(media.map(({ name }) => name)).toEqual(['pasted.png', 'c.mp4']);
});

test('a message takes ten pictures and videos, and any number of other files', async () => {
  drag('drop', pictures(9));
  drag('drop', [...pictures(2, 'video/mp4'), new File(['a'], 'a.txt')]);
  expect(filesNow()).toHaveLength(9);
  await expect.element(page.getByText('每条消息最多附加 10 个图片或视频文件。')).toBeVisible();
  drag('drop', [new File(['a'], 'a.txt'), new File(['b'], 'b.txt')]);
  expect(filesNow()).toHaveLength(11);
});

test('a file that was being read when the page was loaded anew keeps its place', async () => {
  const source = new File([Uint8Array.of(0xc8)], 'pasted.csv');
  const file = { id: '1', name: 'd.csv', path: '/home/d.csv', isImage: false, isLoading: true };
  intake.restore([{ ...file, source }]);
  await expect.poll(filesNow).toMatchObject([{ path: '/home/d.csv', isLoading: false }]);
});

test('an agent on another computer gets no file by its path', async () => {
  vi.spyOn(window.appConfig, 'get').mockReturnValue(true);
  drag('drop', [...pictures(1), ...pictures(1, 'video/mp4'), new File(['a'], 'a.pdf')]);
  expect(filesNow()).toHaveLength(2);
  await expect.element(page.getByText('a.pdf')).toBeVisible();
});

test('files can be dropped, a dragged text passes on', async () => {
  const surface = page.getByRole('region', { name: 'composer' });
  drag('dragover', [new File(['a'], 'a.txt')]);
  await expect.element(surface).toHaveAttribute('data-attachment-drag', 'active');
  expect(drag('drop', [new File(['a'], 'a.txt')]).defaultPrevented).toBe(true);
  await expect.element(page.getByText('a.txt')).toBeVisible();
  await expect.element(surface).not.toHaveAttribute('data-attachment-drag');

  const others = [drag('dragover', 'a text'), drag('drop', 'a text')];
  expect(others.map((event) => event.defaultPrevented)).toEqual([false, false]);
});

test('copied cells are pasted as text, a copied picture as a file', () => {
  const picture = new File(['x'], 'pasted.png', { type: 'image/png' });
  const cells = new DataTransfer();
  cells.items.add(picture);
  cells.setData('text/plain', '1\t2');
  const image = new DataTransfer();
  image.items.add(picture);
  expect([filesFromClipboard(cells), filesFromClipboard(image)]).toEqual([[], [picture]]);
});

test('many files are shown and stored in a few steps, not one by one', async () => {
  const changes = vi.fn();
  const stop = intake.files.subscribe(changes);
  await intake.add(Array.from({ length: 300 }, (_, index) => new File(['x'], `${index}.txt`)));
  stop();
  expect(filesNow().filter(({ documentText }) => documentText === 'x')).toHaveLength(300);
  expect(changes.mock.calls.length).toBeLessThan(25);
});
