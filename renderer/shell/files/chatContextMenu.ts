import type { ChatMenuKey } from '../../../shared/bridge.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import {
  mimeTypeForPath,
  splitUnderRoot,
  type PathUnderRoot,
  safeHttpUrl,
  sanitizeOutputPath,
} from '../../agent/paths.ts';
import { fileWithPath, localPathOf } from './attachmentFiles.ts';
import { download } from './download.ts';
import { toast } from '../toasts/toasts.ts';
import { chatImageToFile } from './chatImages.ts';
import { readMessageText } from './messageText.ts';
import { readSelectedText } from './selectedText.ts';

const OWN_MENU =
  'input, textarea, [contenteditable]:not([contenteditable="false"]), [role="textbox"]';
const MESSAGE_TEXT =
  '.agent-message-bubble, .user-message-bubble, .director-chat-assistant, .ov-agent-reply, .ov-agent-task';
const MEDIA = 'video, audio, .ov-inline-file';
const OPEN_ALREADY = '.ov-preview-tab, .ov-preview-actions, .ov-file-body';

interface WorkspaceTab {
  readonly file?: File | undefined;
  readonly root?: string | undefined;
  /** An image of the chat that stands for the file. */
  readonly fallback?: string | undefined;
}

/** What the menu offers depends on what is given here. */
export interface ChatMenuOptions {
  /** The project folder; empty without one. */
  readonly root: string;
  /** The file under the pointer, when the user picked it. */
  readonly picked?: File | undefined;
  readonly lookup?: ((path: string) => WorkspaceTab | undefined) | undefined;
  readonly fallback?: ((path: string) => string | undefined) | undefined;
  readonly quote?: ((text: string) => void) | undefined;
  readonly attach?: ((file: File) => void) | undefined;
  readonly open?: ((path: string, imageSource?: string) => void) | undefined;
  readonly preview?: ((file: File) => void) | undefined;
  readonly browse?: ((url: string) => void) | undefined;
}

/** What lies under the pointer. */
interface MenuTarget {
  readonly element: Element;
  readonly image: HTMLImageElement | undefined;
  readonly url: string;
  readonly path: string;
  readonly file: File | undefined;
  readonly localPath: string;
  readonly root: string;
  /** The file's place in the project folder. */
  readonly place: PathUnderRoot | undefined;
  readonly selection: string;
  /** The whole message, where nothing in it was clicked that has a menu of its own. */
  readonly message: Element | null;
  readonly fallback: string;
  readonly imageSource: string;
  readonly isImage: boolean;
}

function selectedText(element: Element): string {
  const selection = getSelection();
  if (!selection || selection.isCollapsed || selection.rangeCount === 0) return '';
  return selection.getRangeAt(0).intersectsNode(element) ? readSelectedText() : '';
}

const isImagePath = (path: string) => mimeTypeForPath(path)?.startsWith('image/') ?? false;

function findTarget(element: Element, options: ChatMenuOptions): MenuTarget {
  const image = element.closest('img') ?? undefined;
  const link = element.closest<HTMLElement>('[data-chat-url], a[href]');
  const url = safeHttpUrl(link?.dataset['chatUrl'] ?? link?.getAttribute('href') ?? '');
  const fileElement = element.closest<HTMLElement>('[data-chat-file]');
  const path = fileElement?.dataset['chatFile'] ?? '';
  const tab = path ? options.lookup?.(path) : undefined;
  const file = options.picked ?? tab?.file;
  const root = fileElement?.dataset['chatRoot'] ?? tab?.root ?? options.root;
  const selection = selectedText(element);
  const isPlainText = !file && !image && !path && !url;
  const fallback = tab?.fallback ?? (path ? options.fallback?.(path) : undefined) ?? '';
  return {
    element,
    image,
    url,
    path,
    file,
    localPath: file ? localPathOf(file) : '',
    root,
    place: file ? undefined : splitUnderRoot(root, sanitizeOutputPath(path)),
    selection,
    message: isPlainText ? element.closest(MESSAGE_TEXT) : null,
    fallback,
    imageSource: image?.currentSrc || image?.src || fallback,
    isImage: Boolean(image || fallback || file?.type.startsWith('image/') || isImagePath(path)),
  };
}

function fileKeys(target: MenuTarget, options: ChatMenuOptions): ChatMenuKey[] {
  const { element, image, path, file, localPath, place, imageSource } = target;
  if (target.selection || !(file || image || path)) return [];
  // The text of a file that is shown has the menu of a text.
  if (element.closest('.ov-file-body') && !image && !element.closest(MEDIA)) return [];
  const hasContent = Boolean(file || place || imageSource);
  const canPreview = Boolean((path && options.open) || options.preview);
  const offers: Partial<Record<ChatMenuKey, boolean>> = {
    copyImage: image !== undefined,
    attach: options.attach !== undefined && hasContent,
    preview: canPreview && !element.closest(OPEN_ALREADY),
    [target.isImage ? 'saveImage' : 'save']: hasContent,
    reveal: Boolean(place || localPath || image?.dataset['savedPath']),
    path: Boolean((path && !file) || localPath),
  };
  const order = ['copyImage', 'attach', 'preview', 'saveImage', 'save', 'reveal', 'path'] as const;
  return order.filter((key) => offers[key]);
}

function menuKeys(target: MenuTarget, options: ChatMenuOptions): ChatMenuKey[] {
  const keys: ChatMenuKey[] = [];
  const hasText = Boolean(target.selection || target.message?.textContent.trim());
  if (hasText) keys.push('copy');
  if (hasText && options.quote) keys.push('quote');
  keys.push(...fileKeys(target, options));
  if (target.url) keys.push('copyLink');
  if (target.url && options.browse) keys.push('openLink');
  return keys;
}

const textOf = ({ selection, message }: MenuTarget): string =>
  selection || (message ? readMessageText(message) : '');

async function toFile(target: MenuTarget): Promise<File> {
  const { file, image, imageSource, place, root } = target;
  if (file) return file;
  if (imageSource && (!place || imageSource.startsWith('data:'))) {
    return chatImageToFile(image, imageSource);
  }
  if (!place) throw new Error('请重新选择文件目录');
  const { parts, name } = place;
  // Sound is for the agent alone, which finds it by its path.
  const isRead = !mimeTypeForPath(name)?.startsWith('audio/');
  const read =
    isRead && (await desktopBridge.composerRead(root, parts, name).catch(() => undefined));
  if (read) return fileWithPath(new Uint8Array(read.bytes), read.name, read.type, read.path);
  // The file is too large, or of an old format.
  const path = await desktopBridge.projectFilePath(root, parts, name);
  return fileWithPath(new Uint8Array(), name, 'application/octet-stream', path);
}

async function save(target: MenuTarget): Promise<void> {
  const { file, image, imageSource, place, root } = target;
  if (file) return download(file);
  if (/^data:image\/(?:png|jpeg|webp)[;,]/i.test(imageSource)) {
    const { filePath } = await desktopBridge.orvaneSaveImage(imageSource);
    if (image && filePath) image.dataset['savedPath'] = filePath;
  } else if (place) {
    await desktopBridge.copyProjectFile(root, place.parts, place.name);
  } else {
    download(await toFile(target));
  }
}

async function reveal({ file, image, place, root }: MenuTarget): Promise<void> {
  const savedPath = image?.dataset['savedPath'];
  if (savedPath) await desktopBridge.orvaneShowImageInFolder(savedPath);
  else if (file) await desktopBridge.revealPicked(file);
  else if (place) await desktopBridge.previewReveal(root, place.parts, place.name);
}

async function copyPath({ localPath, place, root, path }: MenuTarget): Promise<void> {
  const project = place && !localPath;
  const text = project ? await desktopBridge.projectFilePath(root, place.parts, place.name) : '';
  await navigator.clipboard.writeText(localPath || text || path);
}

async function showPreview(target: MenuTarget, options: ChatMenuOptions): Promise<void> {
  const { file, path, fallback, imageSource } = target;
  if (!file && path && options.open) {
    const copy = fallback || (imageSource.startsWith('data:') ? imageSource : undefined);
    options.open(path, copy);
  } else {
    options.preview?.(await toFile(target));
  }
}

async function attach(target: MenuTarget, options: ChatMenuOptions): Promise<void> {
  const file = await toFile(target);
  if (target.element.isConnected) options.attach?.(file);
}

type Action = (target: MenuTarget, options: ChatMenuOptions) => unknown;

const actions: Readonly<Record<ChatMenuKey, Action>> = {
  copy: (target) => navigator.clipboard.writeText(textOf(target)),
  quote: (target, { quote }) => quote?.(textOf(target)),
  // The core has copied the image already.
  copyImage: () => undefined,
  attach,
  preview: showPreview,
  saveImage: save,
  save,
  reveal,
  path: copyPath,
  copyLink: ({ url }) => navigator.clipboard.writeText(url),
  openLink: ({ url }, { browse }) => browse?.(url),
};

/** What the menu reads of the event, be it the page's own or that of a component. */
type MenuEvent = Pick<
  MouseEvent,
  'target' | 'clientX' | 'clientY' | 'defaultPrevented' | 'preventDefault' | 'stopPropagation'
>;

/** Where it has nothing to offer for what was clicked, the platform's own menu opens. */
export async function openChatContextMenu(
  event: MenuEvent,
  options: ChatMenuOptions,
): Promise<void> {
  const { target: element, clientX, clientY } = event;
  if (event.defaultPrevented || !(element instanceof Element) || element.closest(OWN_MENU)) return;
  const target = findTarget(element, options);
  const keys = menuKeys(target, options);
  if (keys.length === 0) return;
  event.preventDefault();
  event.stopPropagation();
  try {
    const key = await desktopBridge.chatMenu(keys, clientX, clientY);
    if (key && element.isConnected) await actions[key](target, options);
  } catch (error) {
    const isCopyThere = String(error).includes('EEXIST');
    toast.error(
      isCopyThere
        ? '副本已存在，请换一个文件名。'
        : '操作未完成，请检查文件是否存在，或重新授权目录。',
    );
  }
}
