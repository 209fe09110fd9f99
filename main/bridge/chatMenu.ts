/*
 * Opens the system's menu for a chat and answers the chosen key, or null when nothing was chosen
 * or the request is unusable. The window sends bare keys, which are reduced to known ones, grouped
 * and labelled here. The menu opens at the mouse pointer; the coordinates serve only to copy an
 * image.
 */
import { Menu, type BrowserWindow, type MenuItemConstructorOptions } from 'electron';
import { chatMenuKeys, type ChatMenuKey } from '../../shared/bridge.ts';
import { isSimplifiedChinese } from '../app/menuLabels.ts';
import { effectiveLocale } from '../settings/settings.ts';

const MAX_ITEMS = 12;

const labels: Record<ChatMenuKey, { en: string; zh: string }> = {
  copy: { en: 'Copy', zh: '复制' },
  quote: { en: 'Quote', zh: '引用' },
  copyImage: { en: 'Copy Image', zh: '复制图片' },
  attach: { en: 'Add to Chat', zh: '添加到对话' },
  preview: { en: 'Preview', zh: '预览' },
  saveImage: { en: 'Save Image…', zh: '保存图片…' },
  save: { en: 'Save a Copy…', zh: '下载副本…' },
  reveal: { en: 'Show in Folder', zh: '在文件夹中显示' },
  path: { en: 'Copy Path', zh: '复制路径' },
  copyLink: { en: 'Copy Link', zh: '复制链接' },
  openLink: { en: 'Open Link', zh: '打开链接' },
};

const groupStarts = new Set<ChatMenuKey>(['save', 'saveImage', 'copyLink']);

export function arrangeChatMenu(keys: readonly unknown[]): (ChatMenuKey | 'separator')[] {
  // The set keeps the first of equal keys, and an unknown key becomes an empty list that flatMap
  // drops.
  const known = [...new Set(keys)].flatMap(
    (key) => chatMenuKeys.find((candidate) => candidate === key) ?? [],
  );
  // With copy, save and reveal, only save starts a group: copy, separator, save, reveal.
  return known.flatMap((key, index) =>
    index > 0 && groupStarts.has(key) ? (['separator', key] as const) : [key],
  );
}

export async function showChatMenu(
  window: BrowserWindow,
  keys: unknown,
  x: unknown,
  y: unknown,
): Promise<ChatMenuKey | null> {
  if (!Array.isArray(keys) || keys.length > MAX_ITEMS) return null;
  // The sum is infinite or NaN as soon as one of the two is, so one check covers both.
  if (typeof x !== 'number' || typeof y !== 'number' || !Number.isFinite(x + y)) return null;
  const entries = arrangeChatMenu(keys);
  if (entries.length === 0) return null;
  const language = isSimplifiedChinese(effectiveLocale() ?? 'en') ? 'zh' : 'en';
  return await new Promise((resolve) => {
    const choose = (key: ChatMenuKey) => {
      if (key === 'copyImage' && !window.isDestroyed()) {
        window.webContents.copyImageAt(Math.round(x), Math.round(y));
      }
      // The first resolve counts, so the null that the closing callback sends later changes
      // nothing after a choice.
      resolve(key);
    };
    const template = entries.map((entry): MenuItemConstructorOptions => {
      if (entry === 'separator') return { type: 'separator' };
      return { label: labels[entry][language], click: () => choose(entry) };
    });
    Menu.buildFromTemplate(template).popup({
      window,
      // A choice may be reported right after the menu has closed.
      callback: () => setImmediate(() => resolve(null)),
    });
  });
}
