import { powerSaveBlocker } from 'electron';
import { onSettingWritten, readSettings } from '../settings/settings.ts';
import { onPageReset } from './chatWindowRegistry.ts';

const workingWindowIds = new Set<number>();
let blockerId: number | undefined;

/** The computer stays awake while the user wants that and a task runs. The screen may go off. */
function updateWakelock(): void {
  const isWanted = workingWindowIds.size > 0 && readSettings().enableWakelock;
  if (isWanted) blockerId ??= powerSaveBlocker.start('prevent-app-suspension');
  else if (blockerId !== undefined) {
    powerSaveBlocker.stop(blockerId);
    blockerId = undefined;
  }
}

export function setWindowWorking(windowId: number, isWorking: boolean): void {
  if (isWorking) workingWindowIds.add(windowId);
  else workingWindowIds.delete(windowId);
  updateWakelock();
}

onSettingWritten('enableWakelock', updateWakelock);
onPageReset((windowId) => setWindowWorking(windowId, false));
