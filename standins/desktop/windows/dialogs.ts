/*
 * Draws message boxes and file choosers as small browser windows and answers in the shapes that
 * Electron's `dialog` uses. A `DialogWindow` opens a page, draws one dialog after another in it
 * and reports what the user chose. `showMessageBox` needs one such drawing, while the open and
 * save dialogs share the loop in `askForPath` and differ in their `FileQuestion`, whose `check`
 * accepts a path or raises a doubt. Whoever creates a `DialogWindow` has to close it, since an
 * answer alone leaves it open for the next drawing.
 */
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, extname, join, resolve } from 'node:path';
import type {
  MessageBoxOptions,
  MessageBoxReturnValue,
  OpenDialogOptions,
  OpenDialogReturnValue,
  Rectangle,
  SaveDialogOptions,
  SaveDialogReturnValue,
} from 'electron';
import { app } from '../app.ts';
import { openWindowPage } from '../chromium/browsers.ts';
import { hasNoDisplay, type Page } from '../chromium/chromium-process.ts';
import { evaluate } from '../chromium/evaluation.ts';
import { type DialogAnswer, drawDialog, type DrawnDialog } from '../in-page/draw-dialog.ts';
import { callText } from '../chromium/page-scripts.ts';
import { centredIn, screen } from '../system/screens.ts';
import { BrowserWindow } from './windows.ts';

const MESSAGE_SIZE = { width: 460, height: 240 };
const FILES_SIZE = { width: 560, height: 440 };

const words = {
  en: {
    open: 'Open',
    save: 'Save',
    cancel: 'Cancel',
    path: 'Path',
    replace: 'Replace',
    taken: 'already exists. Replace it?',
    missing: 'cannot be chosen here',
  },
  zh: {
    open: '打开',
    save: '保存',
    cancel: '取消',
    path: '路径',
    replace: '替换',
    taken: '已存在。要替换吗？',
    missing: '无法在此选择',
  },
};

function systemWords() {
  return app.getLocale().startsWith('zh') ? words.zh : words.en;
}

/**
 * The base that each dialog spreads its own values over. Its `cancelId` of 0 is what the file
 * dialogs report when their window is closed.
 */
const plainDialog: DrawnDialog = {
  title: '',
  message: '',
  detail: '',
  buttons: ['OK'],
  defaultId: 0,
  cancelId: 0,
  checkboxLabel: '',
  isChecked: false,
  path: null,
  pathLabel: '',
  entries: [],
};

/** A small window of its own; it ends with its parent, and closing it counts as the cancel button. */
class DialogWindow {
  readonly #page: Promise<Page>;
  /**
   * Settles once, with null, when the window is gone or is to go. Every wait in `show` races
   * against it, so none outlasts the window.
   */
  readonly #closed = Promise.withResolvers<null>();

  constructor(size: { width: number; height: number }, parent: BrowserWindow | undefined) {
    // Without a parent the dialog is centred in the primary display's work area, which throws
    // before the screens have been read.
    const area = parent?.getBounds() ?? screen.getPrimaryDisplay().workArea;
    this.#page = this.#open(centredIn(area, size));
    parent?.once('closed', () => this.close());
  }

  async show(dialog: DrawnDialog): Promise<DialogAnswer> {
    const page = await Promise.race([this.#page, this.#closed.promise]);
    const answer = page && (await Promise.race([this.#draw(page, dialog), this.#closed.promise]));
    // Null from either race becomes the cancel button with an empty path. A `show` on a window
    // already closed ends the same way.
    return answer ?? { response: dialog.cancelId, isChecked: false, path: '', enteredFolder: null };
  }

  close(): void {
    // Resolving again has no effect, so `close` may follow a closing by the user or by the parent.
    this.#closed.resolve(null);
    // Waiting for the page means that a dialog closed while still opening has its target closed as
    // soon as it exists.
    void this.#page.then(({ chromium, targetId }) =>
      chromium.browser.tell('Target.closeTarget', { targetId }),
    );
  }

  async #open({ x, y, width, height }: Rectangle): Promise<Page> {
    const page = await openWindowPage();
    const { chromium, targetId } = page;
    const { browser } = chromium;
    // A dialog whose own page has crashed could never be answered.
    for (const end of ['Target.targetDestroyed', 'Target.targetCrashed'] as const) {
      browser.on(end, (event) => {
        // The browser reports the end of other targets here as well, so the id has to be compared.
        if (event.targetId === targetId) this.#closed.resolve(null);
      });
    }
    // The position is set for the outer window but the size for its contents, so the drawn area
    // gets the full size whatever the frame adds.
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { left: x, top: y } });
    await browser.send('Browser.setContentsSize', { windowId, width, height });
    return page;
  }

  async #draw({ session, targetId }: Page, dialog: DrawnDialog): Promise<DialogAnswer | null> {
    try {
      // An isolated world keeps the dialog's script variables apart from those of the page while
      // both share the same DOM.
      const { executionContextId } = await session.send('Page.createIsolatedWorld', {
        frameId: targetId,
        worldName: 'desktop-dialog',
      });
      const expression = callText(drawDialog, [JSON.stringify(dialog)]);
      return await evaluate(session, { expression, contextId: executionContextId });
    } catch {
      // A page that goes away or fails during the drawing counts as no answer, which `show` turns
      // into the cancel button.
      return null;
    }
  }
}

/** Electron takes the options alone or behind the parent window. */
type DialogArguments<Options> =
  | [options: Options]
  | [parent: BrowserWindow | null | undefined, options: Options];

function parentOf(args: readonly unknown[]): BrowserWindow | undefined {
  // Finds the parent in either form of the call; a null or absent parent gives undefined.
  return args.find((value) => value instanceof BrowserWindow);
}

async function showMessageBox(
  ...args: DialogArguments<MessageBoxOptions>
): Promise<MessageBoxReturnValue> {
  const options = args.length === 2 ? args[1] : args[0];
  const buttons = options.buttons?.length ? options.buttons : plainDialog.buttons;
  // With no `cancelId` given, a button labelled Cancel or No stands for closing the window:
  // `['Save', 'No']` gives 1. Where none matches, -1 is raised to 0, the first button.
  const refusal = buttons.findIndex((label) => /^(cancel|no)$/i.test(label));
  const dialog = {
    ...plainDialog,
    title: options.title ?? '',
    message: options.message,
    detail: options.detail ?? '',
    buttons,
    defaultId: options.defaultId ?? 0,
    cancelId: options.cancelId ?? Math.max(refusal, 0),
    checkboxLabel: options.checkboxLabel ?? '',
    isChecked: options.checkboxChecked ?? false,
  };
  const shown = new DialogWindow(MESSAGE_SIZE, parentOf(args));
  options.signal?.addEventListener('abort', () => shown.close(), { once: true });
  // A signal that was aborted earlier fires no event any more, so its state is checked as well.
  if (options.signal?.aborted) shown.close();
  const { response, isChecked } = await shown.show(dialog);
  shown.close();
  return { response, checkboxChecked: isChecked };
}

interface FileQuestion {
  title: string;
  confirm: string;
  /** The path to begin with: a folder, or a file that need not exist. */
  start: string;
  showsHidden: boolean;
  /** Lower-case extensions without their dot; none means all files. */
  extensions: readonly string[];
  /** A text that asks the user to confirm the path or tells why it will not do; null takes it. */
  check(path: string): Promise<{ message: string; buttons: readonly string[] } | null>;
}

async function isFolder(path: string): Promise<boolean> {
  // A path that does not exist or cannot be read counts as no folder instead of throwing.
  return (await stat(path).catch(() => null))?.isDirectory() ?? false;
}

async function listEntries(
  folder: string,
  question: FileQuestion,
): Promise<DrawnDialog['entries']> {
  // An unreadable folder is shown as empty, and the `..` entry still leads out of it.
  const found = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const { extensions, showsHidden } = question;
  const entries = found
    .filter(({ name }) => showsHidden || !name.startsWith('.'))
    .map((entry) => {
      const path = join(folder, entry.name);
      return { name: entry.name, path, isFolder: entry.isDirectory() };
    })
    .filter(({ name, isFolder: isEntryFolder }) => {
      // Only the last extension counts: `photo.tar.GZ` gives `gz`. Folders pass whatever their
      // name, so that the user can still walk through them.
      const extension = extname(name).slice(1).toLowerCase();
      return isEntryFolder || extensions.length === 0 || extensions.includes(extension);
    })
    .toSorted((a, b) => Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name));
  return [{ name: '..', path: dirname(folder), isFolder: true }, ...entries];
}

/** Asks until the user gives a path that will do, or gives up. */
async function askForPath(
  question: FileQuestion,
  parent: BrowserWindow | undefined,
): Promise<string | null> {
  const { confirm, title } = question;
  const { cancel, path: pathLabel } = systemWords();
  const shown = new DialogWindow(FILES_SIZE, parent);
  let path = question.start;
  try {
    for (;;) {
      // For `/home/ada/new.txt`, which need not exist, the list shows `/home/ada` while the path
      // field keeps the whole path.
      const folder = (await isFolder(path)) ? path : dirname(path);
      const answer = await shown.show({
        ...plainDialog,
        title,
        message: title || confirm,
        buttons: [cancel, confirm],
        defaultId: 1,
        path,
        pathLabel,
        entries: await listEntries(folder, question),
      });
      // Entering a folder is only a step on the way: the loop draws the same dialog again for that
      // folder, without `check`.
      if (answer.enteredFolder !== null) {
        path = answer.enteredFolder;
        continue;
      }
      // Button 1 is the confirming one. Cancel, a closed window and an empty path all give up.
      if (answer.response !== 1 || !answer.path) return null;
      // A relative entry counts from the folder on show, and an absolute one replaces it.
      path = resolve(folder, answer.path);
      const doubt = await question.check(path);
      if (!doubt) return path;
      const decision = await shown.show({ ...plainDialog, title, ...doubt });
      // Only a second button can take the path in spite of the doubt, such as Replace when saving.
      // The open dialog's doubt has just OK, response 0, so the question is asked again with the
      // refused path filled in.
      if (decision.response === 1) return path;
    }
  } finally {
    shown.close();
  }
}

function extensionsOf(filters: readonly { extensions: string[] }[] = []): string[] {
  const extensions = filters.flatMap((filter) => filter.extensions);
  // The filters are merged into one list, and a single `*` among them lifts the restriction
  // altogether.
  return extensions.includes('*') ? [] : extensions.map((extension) => extension.toLowerCase());
}

async function showOpenDialog(
  ...args: DialogArguments<OpenDialogOptions>
): Promise<OpenDialogReturnValue> {
  const options = args.length === 2 ? args[1] : args[0];
  const properties = options.properties ?? ['openFile'];
  const { open, missing } = systemWords();
  const question: FileQuestion = {
    title: options.title ?? '',
    confirm: options.buttonLabel ?? open,
    start: options.defaultPath ?? homedir(),
    showsHidden: properties.includes('showHiddenFiles'),
    extensions: extensionsOf(options.filters),
    async check(path) {
      // A folder is accepted only with `openDirectory` and anything else only with `openFile`. A
      // path that does not exist is refused in both cases.
      const wanted = (await isFolder(path)) ? 'openDirectory' : 'openFile';
      const exists = (await stat(path).catch(() => null)) !== null;
      if (exists && properties.includes(wanted)) return null;
      return { message: `${path}: ${missing}`, buttons: plainDialog.buttons };
    },
  };
  const path = await askForPath(question, parentOf(args));
  return path === null ? { canceled: true, filePaths: [] } : { canceled: false, filePaths: [path] };
}

async function showSaveDialog(
  ...args: DialogArguments<SaveDialogOptions>
): Promise<SaveDialogReturnValue> {
  const options = args.length === 2 ? args[1] : args[0];
  const { save, cancel, replace, taken } = systemWords();
  const question: FileQuestion = {
    title: options.title ?? '',
    confirm: options.buttonLabel ?? save,
    start: resolve(app.getPath('documents'), options.defaultPath ?? ''),
    showsHidden: options.properties?.includes('showHiddenFiles') ?? false,
    extensions: extensionsOf(options.filters),
    async check(path) {
      // A path where nothing exists yet is taken without a question.
      if (!(await stat(path).catch(() => null))) return null;
      // Replace must stay second, because `askForPath` reads response 1 as consent.
      return { message: `${basename(path)} ${taken}`, buttons: [cancel, replace] };
    },
  };
  const filePath = await askForPath(question, parentOf(args));
  return filePath === null ? { canceled: true, filePath: '' } : { canceled: false, filePath };
}

/** Without a display, and before `ready`, the text goes to standard error alone. */
function showErrorBox(title: string, content: string): void {
  console.error(`${title}\n${content}`);
  if (hasNoDisplay || !app.isReady()) return;
  const answered = showMessageBox({ type: 'error', title, message: title, detail: content });
  // The caller does not wait for the box, so the pending answer is handed to the app, to be
  // considered when it exits.
  app.holdExit(answered);
}

export const dialog = { showErrorBox, showMessageBox, showOpenDialog, showSaveDialog };
