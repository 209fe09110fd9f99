import { type BrowserWindow, dialog } from 'electron';
import { mainLog } from '../lib/log.ts';
import { effectiveLocale } from '../settings/settings.ts';
import { isSimplifiedChinese } from './menuLabels.ts';

/** A page that crashes more often within this time would only crash again. */
const RELOAD_LIMIT = 3;
const RELOAD_PERIOD_MS = 60_000;

const texts = {
  zh: {
    message: '此窗口反复崩溃',
    detail: '对话记录已保存。关闭窗口会停止其中正在运行的任务。',
    buttons: ['重新加载', '关闭窗口'],
  },
  en: {
    message: 'This window keeps crashing',
    detail: 'Your conversations are saved. Closing the window stops the tasks that run in it.',
    buttons: ['Reload', 'Close Window'],
  },
};

/** The agent works on while the page is dead, and a new page finds its turn again. */
export function reloadAfterCrash(window: BrowserWindow): void {
  let crashes: number[] = [];
  window.webContents.on('render-process-gone', (_event, { reason }) => {
    if (reason === 'clean-exit') return;
    mainLog.error('The page of a window is gone:', reason);
    const now = performance.now();
    crashes = [...crashes.filter((time) => now - time < RELOAD_PERIOD_MS), now];
    if (crashes.length > RELOAD_LIMIT) return void askWhatNext(window);
    // During the event the platform is still taking the old page apart.
    setImmediate(() => window.isDestroyed() || window.reload());
  });
}

async function askWhatNext(window: BrowserWindow): Promise<void> {
  const text = isSimplifiedChinese(effectiveLocale() ?? 'en') ? texts.zh : texts.en;
  const { response } = await dialog.showMessageBox(window, { type: 'error', cancelId: 0, ...text });
  if (window.isDestroyed()) return;
  if (response === 0) window.reload();
  else window.destroy();
}
