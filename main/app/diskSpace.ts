import { mkdtempSync, statfsSync } from 'node:fs';
import { join } from 'node:path';
import { app, dialog } from 'electron';
import { rmSync } from '../../agent-server/config/busyFiles.ts';

/**
 * The platform replaces what pages have stored by nothing when it finds no room to open it. Opening
 * may write all of it once more, and a page may store ten megabytes.
 */
const NEEDED_BYTES = 20 * 2 ** 20;

/** True also where nobody can tell: some drives of a network name no size at all. */
export function hasRoomToStart(): boolean {
  try {
    const { bavail, bsize, blocks } = statfsSync(app.getPath('userData'));
    return blocks === 0 || bavail * bsize >= NEEDED_BYTES;
  } catch {
    return true;
  }
}

const title = 'Orvane 启动失败';
const message = '磁盘空间不足，请先腾出一些空间再启动 Orvane，以免丢失已保存的内容。';

/** Until the program ends, the platform stores whatever it needs where nothing is to be lost. */
function storeElsewhere(): void {
  const folder = mkdtempSync(join(app.getPath('temp'), 'orvane-'));
  app.setPath('sessionData', folder);
  process.once('exit', () => {
    try {
      rmSync(folder, { recursive: true, force: true });
    } catch {
      // Windows keeps what the platform still has open; the system clears this place by itself.
    }
  });
}

/**
 * Asks until there is room; false when the user gives up. Called before the platform is ready, which
 * is then kept away from what is stored, so that the program has to start anew afterwards.
 */
export async function askForRoom(): Promise<boolean> {
  try {
    storeElsewhere();
  } catch {
    dialog.showErrorBox(title, message);
    return false;
  }
  await app.whenReady();
  const detail = `Orvane 的数据保存在 ${app.getPath('userData')}，那里至少需要 20 MB 可用空间。`;
  const buttons = ['重试', '退出'];
  const box = {
    type: 'error',
    title,
    message,
    detail,
    buttons,
    defaultId: 0,
    cancelId: 1,
  } as const;
  do {
    const { response } = await dialog.showMessageBox(box);
    if (response === 1) return false;
  } while (!hasRoomToStart());
  return true;
}
