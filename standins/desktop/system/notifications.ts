/*
 * Shows Electron notifications through the web Notification of an open window's page. The page's
 * origin is lent the permission first, then showInPage runs there, and its result comes back as a
 * click, close or failed event.
 */
import { EventEmitter } from 'node:events';
import type { NotificationConstructorOptions } from 'electron';
import { lendNotifications } from '../network/permissions.ts';
import { focusedWindow, openWindows } from '../windows/open-windows.ts';

/** Runs in a window's page; answers how the notification ended. */
function showInPage(title: string, body: string, isSilent: boolean): Promise<'click' | 'close'> {
  // This runs in the page, so it can use only its parameters and the page's globals. The first
  // event settles the promise: a close after a click changes nothing.
  const { promise, resolve, reject } = Promise.withResolvers<'click' | 'close'>();
  const notification = new Notification(title, { body, silent: isSilent });
  notification.addEventListener('click', () => resolve('click'));
  notification.addEventListener('close', () => resolve('close'));
  notification.addEventListener('error', () => reject(new Error('The notification was refused')));
  return promise;
}

/** A page shows it; without any window there is nobody to do it. */
class PageNotification extends EventEmitter {
  readonly title: string;
  readonly body: string;
  readonly silent: boolean;

  static isSupported(): boolean {
    return true;
  }

  constructor(options: NotificationConstructorOptions = {}) {
    super();
    this.title = options.title ?? '';
    this.body = options.body ?? '';
    this.silent = options.silent ?? false;
  }

  show(): void {
    const window = focusedWindow() ?? [...openWindows][0];
    if (!window) return void this.emit('failed', {}, 'No window is open');
    const contents = window.webContents;
    contents.page
      .then(({ chromium }) => lendNotifications(chromium, contents.getURL()))
      .then(() => contents.callInPage(showInPage, this.title, this.body, this.silent))
      .then(
        (end) => this.emit(end),
        (error: unknown) => this.emit('failed', {}, String(error)),
      );
    // Emitted at once, before the page has answered, so a failed event can still follow it.
    this.emit('show');
  }
}

export { PageNotification as Notification };
