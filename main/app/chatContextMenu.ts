/*
 * Builds and shows the menu that opens on a right click in a window. attachContextMenu listens on
 * the page, and for each click the parameters from Chromium decide which items apply: saving an
 * image, spelling corrections, then the editing commands. Nothing is kept between clicks.
 */
import {
  Menu,
  type BrowserWindow,
  type ContextMenuParams,
  type MenuItemConstructorOptions,
} from 'electron';
import { showRendererMessageBox } from '../bridge/messageBoxes.ts';
import { isSavableImage, saveImageDataUrl } from '../files/images.ts';
import { errorMessage } from '../lib/errorTexts.ts';
import { mainLog } from '../lib/log.ts';
import { translateMenuLabel } from './menuLabels.ts';

async function saveImage(dataUrl: string, window: BrowserWindow): Promise<void> {
  // The click handler does not wait for this promise, so a failed save is logged and shown to the
  // user here instead of being passed on.
  try {
    await saveImageDataUrl(dataUrl, window);
  } catch (error) {
    mainLog.error('Failed to save image:', error);
    const message = errorMessage(error);
    await showRendererMessageBox({ type: 'error', title: '保存图片失败', message }, window);
  }
}

function spellingItems(
  window: BrowserWindow,
  { dictionarySuggestions, misspelledWord, selectionText }: ContextMenuParams,
): MenuItemConstructorOptions[] {
  const page = window.webContents;
  const items: MenuItemConstructorOptions[] = dictionarySuggestions.map((suggestion) => ({
    label: suggestion,
    click: () => page.replaceMisspelling(suggestion),
  }));
  if (misspelledWord) {
    items.push({
      label: translateMenuLabel('Add to dictionary'),
      click: () => page.session.addWordToSpellCheckerDictionary(misspelledWord),
    });
  }
  // The separator is added only when Cut or Copy will follow. Two suggestions without selected
  // text give just two items.
  return items.length > 0 && selectionText ? [...items, { type: 'separator' }] : items;
}

function menuItems(window: BrowserWindow, params: ContextMenuParams): MenuItemConstructorOptions[] {
  const { mediaType, srcURL, selectionText, isEditable } = params;
  const items: MenuItemConstructorOptions[] = [];
  if (mediaType === 'image' && isSavableImage(srcURL)) {
    items.push({ label: '保存图片…', click: () => void saveImage(srcURL, window) });
  }
  items.push(...spellingItems(window, params));
  if (selectionText) {
    // Copy needs only a selection, but Cut also needs a field that can be edited. Paste and select
    // all need the field and no selection.
    if (isEditable) {
      items.push({ label: translateMenuLabel('Cut'), accelerator: 'CmdOrCtrl+X', role: 'cut' });
    }
    items.push({ label: translateMenuLabel('Copy'), accelerator: 'CmdOrCtrl+C', role: 'copy' });
  }
  if (isEditable) {
    items.push(
      { label: translateMenuLabel('Paste'), accelerator: 'CmdOrCtrl+V', role: 'paste' },
      { label: '全选', accelerator: 'CmdOrCtrl+A', role: 'selectAll' },
    );
  }
  return items;
}

export function attachContextMenu(window: BrowserWindow): void {
  window.webContents.on('context-menu', (_event, params) => {
    const items = menuItems(window, params);
    // When no item applies, for example on plain text without a selection, no menu opens at all.
    if (items.length > 0) Menu.buildFromTemplate(items).popup({ window });
  });
}
