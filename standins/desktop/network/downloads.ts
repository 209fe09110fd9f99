/*
 * Turns Chromium's download events into `will-download` on the app's events, with an item that
 * listeners can question or cancel. Each item is kept under its guid from the beginning of the
 * download until its first state other than `inProgress`, when it emits `done` and is forgotten.
 * Both handlers are in place before the browser is told to report downloads.
 */
import { EventEmitter } from 'node:events';
import type { SaveDialogOptions } from 'electron';
import type { Chromium, ProtocolEvent } from '../chromium/chromium-process.ts';
import { appEvents, createEvent } from '../events.ts';
import { userFolder } from '../system/user-folders.ts';

class DownloadItem extends EventEmitter {
  readonly #begun: ProtocolEvent<'Browser.downloadWillBegin'>;
  readonly #chromium: Chromium;
  #dialog: SaveDialogOptions = {};

  constructor(chromium: Chromium, begun: ProtocolEvent<'Browser.downloadWillBegin'>) {
    super();
    this.#begun = begun;
    this.#chromium = chromium;
  }

  getURL(): string {
    return this.#begun.url;
  }

  getFilename(): string {
    return this.#begun.suggestedFilename;
  }

  setSaveDialogOptions(options: SaveDialogOptions): void {
    this.#dialog = options;
  }

  getSaveDialogOptions(): SaveDialogOptions {
    return this.#dialog;
  }

  cancel(): void {
    this.#chromium.browser.tell('Browser.cancelDownload', { guid: this.#begun.guid });
  }
}

/** Files that the UI's pages hand out land in the user's download folder, as in any browser. */
export async function allowDownloads(chromium: Chromium): Promise<void> {
  const { browser } = chromium;
  const items = new Map<string, DownloadItem>();
  browser.on('Browser.downloadWillBegin', (begun) => {
    const item = new DownloadItem(chromium, begun);
    items.set(begun.guid, item);
    const event = createEvent({});
    appEvents.emit('will-download', event, item);
    // Listeners run inside `emit`, so whatever they prevented or set on the item is known here. A
    // cancelled item stays in the map, so that its final progress event can still emit `done`.
    if (event.defaultPrevented) return item.cancel();
    const { title = item.getURL() } = item.getSaveDialogOptions();
    console.log(
      `The dialog "${title.slice(0, 80)}" is skipped: the file goes to the download folder.`,
    );
  });
  browser.on('Browser.downloadProgress', ({ guid, state }) => {
    // Each state but `completed` is told as `cancelled`, an interrupted download included.
    if (state === 'inProgress') return;
    items
      .get(guid)
      ?.emit('done', createEvent({}), state === 'completed' ? 'completed' : 'cancelled');
    items.delete(guid);
  });
  await browser.send('Browser.setDownloadBehavior', {
    behavior: 'allow',
    downloadPath: userFolder('downloads'),
    eventsEnabled: true,
  });
}
