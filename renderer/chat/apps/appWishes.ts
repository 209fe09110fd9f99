import { desktopBridge } from '../../agent/bridge.ts';
import type { JsonObject } from '../../agent/message.ts';
import { download } from '../../shell/files/download.ts';
import type { AppUse } from './appUse.ts';

/** How long each notification is the only one. */
const NOTICE_MS = 5_000;
const MOST_NOTICES = 10;

const notices: JsonObject[] = [];

/** An app needs no click for this: people open a reminder in the morning and leave it alone. */
async function notify(notice: JsonObject): Promise<void> {
  if (notices.length === MOST_NOTICES) return;
  if (notices.push(notice) > 1) return;
  for (; notices[0]; notices.shift()) {
    const { title, body } = notices[0];
    desktopBridge.showNotification({ title: String(title), body: String(body) });
    await new Promise((resolve) => setTimeout(resolve, NOTICE_MS));
  }
}

/** Browsers let a page save so many files at once: each may ask for its place. */
const MOST_FILES = 10;
const FILES_MS = 6_000;
let files = 0;

async function save({ file, name }: JsonObject, use: AppUse): Promise<void> {
  if (!(file instanceof Blob) || !(await use.isRecent()) || files === MOST_FILES) return;
  files += 1;
  setTimeout(() => (files -= 1), FILES_MS);
  download(new File([file], String(name) || 'download', { type: file.type }));
}

async function print(params: JsonObject, use: AppUse): Promise<void> {
  if (await use.isRecent()) use.tell({ method: 'orvane/print', params });
}

/** What the page of an app that the agent has made may ask for, since its sandbox refuses it. */
export const appWishes = new Map<unknown, (params: JsonObject, use: AppUse) => Promise<void>>([
  ['orvane/notify', notify],
  ['orvane/save', save],
  ['orvane/print', print],
]);
