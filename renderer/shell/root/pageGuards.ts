import { desktopBridge } from '../../agent/bridge.ts';
import { isComposing } from '../ui/keys.ts';
import { getDefaultWorkingDir } from '../config/workingDir.ts';

function isInDropZone(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest('[data-drop-zone="true"]') !== null;
}

function refuse(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}

function refuseOutsideDropZones(event: DragEvent): void {
  if (!isInDropZone(event.target)) refuse(event);
}

function openWindowOnShortcut(event: KeyboardEvent): void {
  const command = desktopBridge.platform === 'darwin' ? event.metaKey : event.ctrlKey;
  if (event.key !== 'n' || !command || event.shiftKey || event.altKey || isComposing(event)) return;
  event.preventDefault();
  try {
    desktopBridge.createChatWindow({ dir: getDefaultWorkingDir() });
  } catch (error) {
    console.error('Error creating new window:', error);
  }
}

/** A file dropped beside the places that take files must not replace the page. */
export function guardPage(): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  document.addEventListener('dragenter', refuseOutsideDropZones, { signal });
  document.addEventListener('dragleave', refuseOutsideDropZones, { signal });
  document.addEventListener('drop', refuseOutsideDropZones, { signal });
  document.addEventListener('dragover', refuse, { signal });
  window.addEventListener('keydown', openWindowOnShortcut, { signal });
  return () => listening.abort();
}
