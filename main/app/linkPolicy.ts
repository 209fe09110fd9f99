/*
 * Decides whether a link is handed to the system, and asks the user where the scheme is neither
 * refused nor known. `openExternalUrl` is the way in: it gets a verdict from `judgeLink`, and only
 * for the verdict that carries a scheme does it choose a language and put the question through
 * `confirmLink`. The result tells the caller whether the link was blocked, cancelled or opened.
 */
import { shell, type BrowserWindow } from 'electron';
import type { LinkOpenResult } from '../../shared/bridge.ts';
import { unsafeLinkSchemes } from '../../shared/links.ts';
import { showRendererMessageBox } from '../bridge/messageBoxes.ts';
import { externalLinkTexts, type ExternalLinkTexts } from './externalLinkTexts.ts';
import { isSimplifiedChinese } from './menuLabels.ts';

/** Opened without a question; every other scheme needs one. */
const directLinkSchemes = new Set(
  [
    'http https mailto tel sms facetime facetime-audio slack discord tg telegram whatsapp skype',
    'msteams vscode vscode-insiders vscodium jetbrains sublime atom github-mac github-windows',
    'sourcetree cursor spotify music itmss vlc zoommtg zoomus webex meet notion obsidian bear',
    'things omnifocus todoist evernote onenote dropbox googledrive onedrive googlechrome firefox',
    'safari nimbrel',
  ].flatMap((line) => line.split(' ').map((scheme) => `${scheme}:`)),
);

export function linkDialogLocale(locale = 'en'): string {
  const tag = locale.replaceAll('_', '-');
  // Own keys only: `constructor` is found on every object's prototype and would otherwise pass for
  // a language.
  if (Object.hasOwn(externalLinkTexts, tag)) return tag;
  const lower = tag.toLowerCase();
  const [language = 'en'] = lower.split('-');
  // Decided by script and region: `zh_SG` gives `zh-CN`, `zh-Hant-HK` gives `zh-TW`.
  if (language === 'zh') return isSimplifiedChinese(tag) ? 'zh-CN' : 'zh-TW';
  return Object.hasOwn(externalLinkTexts, language) ? language : 'en';
}

export function judgeLink(link: unknown): 'refuse' | 'open' | { ask: string } {
  const url = typeof link === 'string' ? URL.parse(link) : null;
  if (!url || unsafeLinkSchemes.has(url.protocol)) return 'refuse';
  return directLinkSchemes.has(url.protocol) ? 'open' : { ask: url.protocol };
}

async function confirmLink(
  url: string,
  protocol: string,
  texts: ExternalLinkTexts,
  window: BrowserWindow | undefined,
): Promise<boolean> {
  const { response } = await showRendererMessageBox(
    {
      type: 'warning',
      title: texts.title,
      // A `$` in a link would have a meaning in a replacement text, but not in a function's answer.
      message: texts.message.replace('{protocol}', () => protocol),
      detail: texts.detail.replace('{href}', () => url),
      buttons: [texts.cancel, texts.open],
      defaultId: 0,
      cancelId: 0,
    },
    window,
  );
  // Cancel is at 0, as the default and as the answer to a dismissed dialog, so only a deliberate
  // choice opens the link.
  return response === 1;
}

/** Opens a link with the system's program for it, after a question if it is of an unusual kind. */
export async function openExternalUrl(
  url: string,
  window?: BrowserWindow,
  locale?: string,
): Promise<LinkOpenResult> {
  const judgement = judgeLink(url);
  if (judgement === 'refuse') return 'blocked';
  if (judgement !== 'open') {
    const texts = externalLinkTexts[linkDialogLocale(locale)];
    if (!texts || !(await confirmLink(url, judgement.ask, texts, window))) return 'cancelled';
  }
  // A failure here rejects the caller's promise; it is not turned into a result.
  await shell.openExternal(url);
  return 'opened';
}
