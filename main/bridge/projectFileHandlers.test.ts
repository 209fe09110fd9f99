/*
 * Tests the project file handlers on real files in a temporary directory: which folders a window
 * may read, how listings and media previews answer, and how copying and saving avoid destroying
 * what is there. Electron, the account and two calls of the disk are mocked, and the mocks look
 * into the shared `outside` object each time they are called. A test changes that object to play
 * the user's choice, a locked keychain or a full disk. Before each test a new home is made with a
 * `project` folder in it, which is bound to the window in `caller`.
 */
import { hash } from 'node:crypto';
import { EventEmitter } from 'node:events';
import * as fs from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { SaveDocumentRequest } from '../../shared/files.ts';
import { expectMode } from '../../tests/expectMode.ts';
import {
  addRecentDirectory,
  lastChosenDirectory,
  loadRecentDirectories,
} from '../app/recentDirectories.ts';
import { switchAccount } from '../cloud/accountSwitch.ts';
import { chooseDirectory } from '../files/fileDialogs.ts';
import { rememberChosenFolder } from '../files/project/chosenFolders.ts';
import { serveMedia } from '../files/project/mediaPreviews.ts';
import { createTaskWorkspace } from '../files/taskWorkspaces.ts';
import { workingDirectories } from '../files/workingDirectories.ts';
import { projectFileHandlers as handlers } from './projectFileHandlers.ts';
import type { ChatCaller } from './serve.ts';

/** What lies outside the core: the user at a dialog, the secure storage, the disk. */
const outside = vi.hoisted(() => ({
  home: '',
  chosenPath: '',
  /** Where the dialog began. */
  startPath: '',
  owner: '',
  canEncrypt: true,
  /** A text opens only with the keychain that has sealed it. */
  keychain: 'login:',
  /** Runs when a new file has been opened for writing. */
  whileWriting: (_file: fs.promises.FileHandle): unknown => undefined,
  hasLinks: true,
}));
// Vitest moves `vi.mock` above the imports, so a mock can use only what `vi.hoisted` has made
// before it.
vi.mock('electron', () => ({
  app: { isPackaged: false, getPath: () => outside.home, once: () => undefined },
  dialog: {
    // This dialog is never cancelled. It notes where it was asked to begin, for the test to
    // compare.
    showOpenDialog: async (_window: unknown, { defaultPath }: { defaultPath?: string }) => {
      outside.startPath = defaultPath ?? '';
      return { canceled: false, filePaths: [outside.chosenPath] };
    },
    showSaveDialog: async () => ({ canceled: !outside.chosenPath, filePath: outside.chosenPath }),
  },
  safeStorage: {
    setUsePlainTextEncryption: () => undefined,
    isEncryptionAvailable: () => outside.canEncrypt,
    // Sealing puts the keychain's name before the text and opening takes it off. Under `other:` a
    // text sealed as `login:x` comes back as `login:x` and not as `x`, so it is readable but
    // wrong.
    encryptString: (text: string) => Buffer.from(outside.keychain + text),
    decryptString: (sealed: Buffer) => String(sealed).replace(outside.keychain, ''),
  },
}));
vi.mock('../cloud/owner.ts', () => ({
  ownerContext: (_: number, owner: string) => ({ owner }),
  localOwnerId: async () => outside.owner,
}));
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof fs.promises>();
  const open: typeof real.open = async (path, flags, mode) => {
    const file = await real.open(path, flags, mode);
    // Only files that must not exist yet are opened with `wx`. The hook runs before the handle is
    // returned, so it can change the disk, or the handle itself, ahead of the first write.
    if (flags === 'wx') outside.whileWriting(file);
    return file;
  };
  // Rejecting here plays a disk without hard links, on which a finished copy must get its name in
  // another way.
  const link: typeof real.link = (from, to) =>
    outside.hasLinks ? real.link(from, to) : Promise.reject(new Error('EPERM'));
  return { ...real, open, link };
});

let root: string;
let caller: ChatCaller;
let lastId = 0;

/**
 * The window is a real emitter, so a test can close it with `emit('closed')`. Ids go on rising
 * across tests, so no right held under an earlier id can reach a new window.
 */
function newWindow(): ChatCaller {
  const window = Object.assign(new EventEmitter(), { id: ++lastId, isDestroyed: () => false });
  return { window } as unknown as ChatCaller;
}

/**
 * The name is also the content unless another is given, so reading a file shows which one it was.
 * Names count from the project folder; `../secret.md` lies beside it, in the home that is removed
 * at the end.
 */
function write(name: string, content: string | Uint8Array = name): string {
  const path = join(root, name);
  fs.mkdirSync(dirname(path), { recursive: true });
  fs.writeFileSync(path, content);
  return path;
}

const read = (name: string) => fs.readFileSync(join(root, name), 'utf8');
/**
 * Turns a rejection into its message, so that results and refusals can be compared in the same
 * way.
 */
const outcome = (work: unknown) => Promise.resolve(work).catch((error: Error) => error.message);
/**
 * A refused folder lists as null, while an empty one that may be read still gives a list.
 */
const mayRead = async (who: ChatCaller, folder: string) =>
  (await handlers.composerList(who, folder, [], '')) !== null;

/**
 * Writes four bytes and then fails as a full disk does, so that a partial file exists which the
 * handler has to remove.
 */
function fillDisk(): void {
  outside.whileWriting = (file) => {
    file.writeFile = async () => {
      await file.write('half');
      throw new Error('ENOSPC');
    };
  };
}

beforeEach(async () => {
  // The system's temporary directory can itself be a link, as on macOS; the resolved path is what
  // the handlers' answers can be compared with.
  const home = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'orvane-files-')));
  Object.assign(outside, {
    home,
    chosenPath: '',
    canEncrypt: true,
    keychain: 'login:',
    hasLinks: true,
    whileWriting: () => undefined,
  });
  root = join(home, 'project');
  fs.mkdirSync(root);
  caller = newWindow();
  // This is what gives `caller` its right to the project. A window from `newWindow` alone has
  // none.
  await workingDirectories.bindWindow(caller.window.id, root);
});
afterEach(() => fs.rmSync(outside.home, { recursive: true }));

describe('reading', () => {
  test('only plain files of known types below a given folder can be read', async () => {
    for (const name of ['docs/a.md', '.env', 'old.doc', 'tool.exe', '../secret.md']) write(name);
    // One byte above 16 MB, and `truncateSync` sets that size without writing the content.
    fs.truncateSync(write('big.pdf'), 16 * 1024 * 1024 + 1);
    fs.symlinkSync(join(root, 'docs/a.md'), join(root, 'link.md'));
    fs.symlinkSync(outside.home, join(root, 'out'));
    // A hard link looks like any plain file and its path stays within the project; only its count
    // of names tells that it also lies elsewhere.
    fs.linkSync(join(outside.home, 'secret.md'), join(root, 'hard.md'));
    // A file that can be read answers with its own name as content. The right holds for the bound
    // folder itself: `docs` is refused as a root but accepted as a part below it. Each of the six
    // bad names is tried twice, as a file and as a folder, because the two are refused with
    // different messages.
    const cases: [root: string, parts: string[], name: string, result: string][] = [
      [`${root}/`, ['docs'], 'a.md', 'docs/a.md'],
      [join(root, 'docs'), [], 'a.md', '目录未授权'],
      [outside.home, [], 'secret.md', '目录未授权'],
      ['', ['docs'], 'a.md', '目录未授权'],
      ...['..', '.env', 'docs/a.md', 'nul.txt', 'x.', 'a.md:stream'].flatMap(
        (name): typeof cases => [
          [root, [], name, '目录未授权'],
          [root, [name], 'secret.md', '无效目录'],
        ],
      ),
      [root, ['out'], 'secret.md', '目录已更改'],
      [root, [], 'link.md', '无法引用此文件'],
      [root, [], 'hard.md', '无法引用此文件'],
      [root, [], 'tool.exe', '不支持此类型的文件'],
      [root, [], 'old.doc', '请使用本地 Office 打开旧版格式'],
      [root, [], 'big.pdf', '文件超过 16 MB'],
      [root, [], 'gone.md', expect.stringContaining('ENOENT')],
    ];
    for (const [folder, parts, name, expected] of cases) {
      const text = handlers
        .composerRead(caller, folder, parts, name)
        .then(({ bytes }) => Buffer.from(bytes).toString());
      // The inputs are compared along with the result, so a failure shows which case it was.
      expect([folder, parts, name, await outcome(text)]).toEqual([folder, parts, name, expected]);
    }
  });

  test('a listing has folders first, numbers by value, and at most a hundred entries', async () => {
    // As text `第10周` would come before `第2周`; by value 2 comes before 10. The hidden folder, the
    // program and the link made next must not be listed at all.
    for (const name of ['第10周.md', '第2周.MD', 'z/a.py', '.git/x', 'tool.exe']) write(name);
    fs.symlinkSync(join(root, 'z'), join(root, 'link'));
    const list = (parts: string[], search = '') =>
      handlers.composerList(caller, undefined, parts, search);
    const names = async (search?: string) =>
      (await list([], search))?.entries.map(({ name }) => name);
    expect(await names()).toEqual(['z', '第2周.MD', '第10周.md']);
    // The search ignores the spaces around it and the case of letters.
    expect(await names(' 2周.md ')).toEqual(['第2周.MD']);
    // With `a.py` the folder now holds 101 entries, one more than a listing gives, so `more` must
    // be true.
    for (let index = 0; index < 100; index++) write(`z/${index}.txt`);
    expect(await list(['z'])).toMatchObject({ more: true, entries: { length: 100 } });
  });

  test('without secure storage a chosen folder belongs to its window until it closes', async () => {
    outside.canEncrypt = false;
    const folders = ['first', 'second', 'linked'].map((name) => join(outside.home, name));
    for (const name of ['first', 'second', 'real']) write(`../${name}/a.md`);
    fs.symlinkSync(join(outside.home, 'real'), folders[2]!);
    // The loop assigns each folder to `outside.chosenPath` itself, so the dialog returns a
    // different one each time.
    for (outside.chosenPath of folders) await chooseDirectory(caller.window);
    const rights = (who: ChatCaller) => Promise.all(folders.map((folder) => mayRead(who, folder)));
    expect(await rights(caller)).toEqual([true, true, true]);
    expect(await rights(newWindow())).toEqual([false, false, false]);
    caller.window.emit('closed');
    expect(await rights(caller)).toEqual([false, false, false]);
  });

  test('a chosen folder stays chosen for its account, and for that very folder', async () => {
    /** A sign-in has what is known of an account read anew, as after a start. */
    const signIn = (owner: string) => switchAccount((outside.owner = owner));
    const [chosen, other] = ['first', 'second'].map((name) => dirname(write(`../${name}/a.md`)));
    // The user picks a link to `first`. Afterwards both the link and the folder behind it may be
    // read, but not `second`.
    const link = (outside.chosenPath = join(outside.home, 'link'));
    fs.symlinkSync(chosen!, link);
    signIn('lin');
    await chooseDirectory(caller.window);
    // A new window has no rights of its own, so what it may read comes from the account's stored
    // choice.
    const rights = (who = newWindow()) =>
      Promise.all([chosen!, link, other!].map((folder) => mayRead(who, folder)));
    await expect.poll(() => rights()).toEqual([true, true, false]);
    const stored = () => fs.globSync(join(outside.home, 'chosen-folders/*.enc')).length;
    // The file has to be there before the account changes, because signing in again reads the
    // choices from the disk.
    await expect.poll(stored).toBe(1);
    signIn('wang');
    expect(await rights()).toEqual([false, false, false]);
    signIn('lin');
    expect(await rights()).toEqual([true, true, false]);
    // The path is the same but the directory behind it is new, so the old right must not pass to
    // it, neither directly nor through the link.
    fs.renameSync(chosen!, `${chosen}-old`);
    fs.mkdirSync(chosen!);
    expect(await rights()).toEqual([false, false, false]);
    await chooseDirectory(caller.window, chosen);
    expect(outside.startPath).toBe(chosen);
    await expect.poll(() => rights()).toEqual([true, true, false]);
  });

  // In the first case nothing can be opened or sealed. In the second both work, but what was
  // sealed before opens as a wrong text.
  test.each([
    ['is locked', { canEncrypt: false }],
    ['has another in its place', { keychain: 'other:' }],
  ])('chosen folders outlast a start while the keychain %s', async (_, closed) => {
    const start = () => switchAccount((outside.owner = 'lin'));
    const folders = ['first', 'second'].map((name) => dirname(write(`../${name}/a.md`)));
    const rights = () => Promise.all(folders.map((folder) => mayRead(newWindow(), folder)));
    start();
    await rememberChosenFolder(folders[0]!);
    // The usable state is noted so that it can be put back after the keychain has changed.
    const open = { canEncrypt: outside.canEncrypt, keychain: outside.keychain };
    start();
    Object.assign(outside, closed);
    expect(await rights()).toEqual([false, false]);
    // Only the other keychain can seal a new choice. The second folder is then remembered under
    // it, while the first stays out of reach.
    if (outside.canEncrypt) {
      await rememberChosenFolder(folders[1]!);
      start();
      expect(await rights()).toEqual([false, true]);
      start();
    }
    Object.assign(outside, open);
    // The first folder is back, so its record was neither deleted nor overwritten in the meantime.
    // In the locked case no new start comes before this, so a failed reading must not be kept as
    // an empty list.
    expect(await rights()).toEqual([true, false]);
    await rememberChosenFolder(folders[1]!);
    start();
    expect(await rights()).toEqual([true, true]);
  });

  test('a window begins in the folder that was chosen last, whoever has signed in since', async () => {
    const folders = ['older', 'chosen', 'named'].map((name) => dirname(write(`../${name}/a.md`)));
    switchAccount((outside.owner = 'lin'));
    for (const folder of folders) {
      // The folder `named` is only added to the recent ones. It is the newest there, yet it must
      // not count as chosen.
      if (folder !== folders[2]) await rememberChosenFolder(folder);
      await addRecentDirectory(folder);
    }
    switchAccount((outside.owner = 'wang'));
    expect(await lastChosenDirectory()).toBe(folders[1]);
    fs.rmSync(folders[1]!, { recursive: true });
    // With the last choice gone from the disk, the one before it is used, and the recent list
    // leaves the missing folder out.
    expect(await lastChosenDirectory()).toBe(folders[0]);
    expect(await loadRecentDirectories()).toEqual([folders[2], folders[0]]);
  });

  test('the folder of a task is open to every window, but not a link in its place', async () => {
    const task = await createTaskWorkspace(outside.home);
    expect([await mayRead(caller, task), await mayRead(caller, dirname(task))]).toEqual([
      true,
      false,
    ]);
    // The path is still that of the task, but it now leads to the whole home, which must not open
    // with it.
    fs.rmdirSync(task);
    fs.symlinkSync(outside.home, task);
    expect(await mayRead(caller, task)).toBe(false);
  });

  test('the library folder is remembered for its account, and for that very folder', async () => {
    const folder = (outside.chosenPath = dirname(write('../library/a.md')));
    const restore = (owner: string) => handlers.libraryFolder(caller, owner, 'restore');
    expect(await handlers.libraryFolder(caller, 'lin', 'choose')).toBe(folder);
    expect([await mayRead(caller, folder), await mayRead(newWindow(), folder)]).toEqual([
      true,
      false,
    ]);
    // A change of account also takes the folder from a window that could read it until then;
    // `restore` under `lin` gives it back.
    switchAccount('wang');
    expect([await restore('wang'), await mayRead(caller, folder)]).toEqual([null, false]);
    expect([await restore('lin'), await mayRead(caller, folder)]).toEqual([folder, true]);
    fs.renameSync(folder, `${folder}-old`);
    fs.mkdirSync(folder);
    expect([await restore('lin'), await mayRead(caller, folder)]).toEqual([null, false]);

    // Without secure storage the choice still opens the folder to this window, but nothing is
    // kept, so a later `restore` finds null.
    outside.canEncrypt = false;
    await handlers.libraryFolder(caller, 'wang', 'choose');
    outside.canEncrypt = true;
    expect([await mayRead(caller, folder), await restore('wang')]).toEqual([true, null]);
  });
});

describe('media', () => {
  // The pattern repeats after 251 bytes and not after a power of two, so a part cut at a wrong
  // block boundary shows up as different bytes.
  const bytes = Uint8Array.from({ length: 1_000 }, (_, index) => index % 251);
  const preview = async () => (
    write('a.mp4', bytes),
    (await handlers.previewMedia(caller, root, [], 'a.mp4')).url
  );

  // The last two values are the slice expected, its end not included: `10-19` includes byte 19 and
  // so ends at 20. `-500` means the last 500 bytes, from 500 on, and `0-5000` is cut to 999. A
  // start at 1000 lies behind the last byte, and like a reversed range or two ranges at once it
  // gets 416 with an empty body.
  test.each([
    [undefined, 200, null, 0, 1_000],
    ['bytes=-500', 206, 'bytes 500-999/1000', 500, 1_000],
    ['bytes=10-19', 206, 'bytes 10-19/1000', 10, 20],
    ['bytes=0-5000', 206, 'bytes 0-999/1000', 0, 1_000],
    ['bytes=1000-', 416, 'bytes */1000', 0, 0],
    ['bytes=5-2', 416, 'bytes */1000', 0, 0],
    ['bytes=0-1,5-6', 416, 'bytes */1000', 0, 0],
  ])('the range %s is answered with %i', async (Range, status, told, start, end) => {
    const answer = await serveMedia(
      new Request(await preview(), { headers: Range ? { Range } : {} }),
    );
    const seen = [answer.status, answer.headers.get('Content-Range'), await answer.bytes()];
    expect(seen).toEqual([status, told, bytes.slice(start, end)]);
  });

  test('an address ends with its release, its window or its file', async () => {
    const status = async (url: string) =>
      (await serveMedia(new Request(url, { method: 'HEAD' }))).status;
    const [released, closed] = [await preview(), await preview()];
    // Releasing from a foreign window must change nothing, which is why `closed` still answers 200
    // below.
    handlers.releasePreviewMedia(newWindow(), closed);
    handlers.releasePreviewMedia(caller, released);
    expect([await status(released), await status(closed)]).toEqual([404, 200]);
    caller.window.emit('closed');
    expect(await status(closed)).toBe(404);
    const replaced = await preview();
    // The name now leads to another file through a link, so the address given out for the first
    // one must end.
    fs.rmSync(join(root, 'a.mp4'));
    fs.symlinkSync(write('b.mp4'), join(root, 'a.mp4'));
    expect(await status(replaced)).toBe(404);
  });

  test.runIf(process.platform === 'linux')('a player that jumps leaves no file open', async () => {
    const url = await preview();
    // The file is made far larger than one read takes, so it is still open when the player breaks
    // off.
    fs.truncateSync(join(root, 'a.mp4'), 50_000_000);
    const jump = new AbortController();
    const [aborted, cancelled] = [
      await serveMedia(new Request(url, { signal: jump.signal })),
      await serveMedia(new Request(url)),
    ];
    // Three ways to break off: after the first bytes, before any were read, and with a signal that
    // was aborted before the request.
    await aborted.body?.getReader().read();
    jump.abort();
    await cancelled.body?.cancel();
    const late = await serveMedia(new Request(url, { signal: AbortSignal.abort() }));
    await outcome(late.bytes());
    // A descriptor listed a moment ago may be closed by now, and `readlinkSync` would throw on it.
    const isOpen = (fd: string) => fs.existsSync(fd) && fs.readlinkSync(fd).startsWith(root);
    await expect
      .poll(() => fs.readdirSync('/proc/self/fd').filter((fd) => isOpen(`/proc/self/fd/${fd}`)))
      .toEqual([]);
  });
});

test('a downloaded copy overwrites nothing, and one that breaks off leaves nothing', async () => {
  write('old.doc');
  const copyTo = (name: string) => {
    outside.chosenPath = join(root, name);
    return outcome(handlers.copyProjectFile(caller, root, [], 'old.doc'));
  };
  // An ending that differs only in case is accepted. An old Office file can be copied out although
  // `composerRead` refuses it.
  expect([await copyTo('new.DOC'), read('new.DOC')]).toEqual([true, 'old.doc']);
  expect(await copyTo('new.pdf')).toBe('请保留原文件扩展名');
  expect([await copyTo('old.doc'), read('old.doc')]).toEqual([
    expect.stringContaining('EEXIST'),
    'old.doc',
  ]);
  fillDisk();
  expect(await copyTo('half.doc')).toBe('ENOSPC');
  // The half-written copy must be gone again, with only the two whole files left.
  expect(fs.readdirSync(root).toSorted()).toEqual(['new.DOC', 'old.doc']);
});

describe('saving', () => {
  const MODIFIED = '原文件已被修改，请另存副本或重新读取。';
  // By default this saves `new` over `a.md` with the digest of `old`, which is what `beforeEach`
  // writes, so the request fits the file until a test changes one of them. `change` replaces parts
  // of the request, and a refusal comes back as its message.
  function save(change: Partial<SaveDocumentRequest> = {}, pickedPath = '') {
    const request = { name: 'a.md', bytes: Buffer.from('new'), digest: hash('sha256', 'old') };
    return outcome(
      handlers.saveDocument(
        caller,
        { ...request, project: { root, parts: [] }, ...change },
        pickedPath,
      ),
    );
  }
  beforeEach(() => void write('a.md', 'old'));

  test('a file of the project or a picked one is replaced, and keeps its permissions', async () => {
    // An unusual mode shows that the permissions were carried over and are not those a new file
    // would get.
    fs.chmodSync(join(root, 'a.md'), 0o764);
    expect([await save(), read('a.md')]).toEqual(['saved', 'new']);
    expectMode(join(root, 'a.md'), 0o764);
    const picked = write('../a.md', 'old');
    expect([await save({ project: undefined }, picked), read('../a.md')]).toEqual(['saved', 'new']);
    // The list also proves that no temporary file was left beside the document.
    expect(fs.readdirSync(root)).toEqual(['a.md']);
  });

  test.runIf(process.platform === 'linux')(
    'on Windows it goes on counting as downloaded, and so does a copy',
    async () => {
      const mark = ':Zone.Identifier';
      write(`a.md${mark}`, 'ZoneId=3');
      // Registered before the platform is changed, so that it is put back even if an expectation
      // fails. On Linux the mark is an ordinary file whose name contains a colon, which lets the
      // test see it.
      onTestFinished(() => void Object.defineProperty(process, 'platform', { value: 'linux' }));
      Object.defineProperty(process, 'platform', { value: 'win32' });
      outside.chosenPath = join(root, 'b.md');
      await handlers.copyProjectFile(caller, root, [], 'a.md');
      expect([await save(), read('a.md'), read(`b.md${mark}`)]).toEqual([
        'saved',
        'new',
        'ZoneId=3',
      ]);
      // On Windows the mark is part of the file and gets the new name with it.
      const beside = fs.readdirSync(root).find((name) => name.endsWith(`.tmp${mark}`));
      expect(read(beside ?? '')).toBe('ZoneId=3');
    },
  );

  const INVALID = '文件类型无效或超过 16 MB。';
  // Each row gives the attempt, its refusal and, where it is not `old`, the content that must
  // remain. In the second row `a.md` changes once the new file has been opened, so a digest
  // compared only before that would miss it. A file with a second name is refused, since replacing
  // one name would leave the other with the old content.
  test.each<[string, () => Promise<unknown>, string, string?]>([
    ['it was changed before', () => (write('a.md', 'theirs'), save()), MODIFIED, 'theirs'],
    [
      'it is changed meanwhile',
      () => ((outside.whileWriting = () => write('a.md', 'theirs')), save()),
      MODIFIED,
      'theirs',
    ],
    ['the disk is full', () => (fillDisk(), save()), 'ENOSPC'],
    [
      'it has a second name',
      () => (
        fs.linkSync(join(root, 'a.md'), join(outside.home, 'b.md')),
        save({ project: undefined }, join(root, 'a.md'))
      ),
      MODIFIED,
    ],
    [
      'another file was picked',
      () => save({ name: 'b.md', project: undefined }, join(root, 'a.md')),
      '请使用原文件格式并选择普通目录。',
    ],
    [
      'the content is too large',
      () => save({ bytes: new Uint8Array(16 * 1024 * 1024 + 1) }),
      INVALID,
    ],
    ['the name is a path', () => save({ name: '../project/a.md' }), INVALID],
    ['its type is not edited here', () => save({ name: 'a.pdf' }), INVALID],
  ])('the file stays as it is when %s', async (_, attempt, refusal, content = 'old') => {
    expect([await attempt(), read('a.md'), fs.readdirSync(root)]).toEqual([
      refusal,
      content,
      ['a.md'],
    ]);
  });

  test('of two saves at once, the second finds the file changed', async () => {
    // Both requests carry the digest of `old`. The first turns the file into `new`, so the second
    // no longer matches, provided that the two run one after the other.
    const results = await Promise.all([save(), save({ bytes: Buffer.from('other') })]);
    expect([results, read('a.md')]).toEqual([['saved', MODIFIED], 'new']);
  });

  // The superuser may write in spite of the mode, so the test would prove nothing there. Replacing
  // a file by renaming needs rights only to its folder, so the handler has to heed the file's own
  // protection.
  test.skipIf(process.getuid?.() === 0)('a write-protected file is not replaced', async () => {
    fs.chmodSync(join(root, 'a.md'), 0o444);
    expect([await save(), read('a.md')]).toEqual([expect.stringMatching(/EACCES|EPERM/), 'old']);
  });

  test.each([true, false])(
    'a copy needs no original and overwrites nothing (links: %s)',
    async (hasLinks) => {
      outside.hasLinks = hasLinks;
      // With the original moved away a plain save is refused as modified, while a copy still
      // works.
      fs.renameSync(join(root, 'a.md'), join(root, 'taken.md'));
      const copyTo = (name: string) => (
        (outside.chosenPath = name && join(root, name)),
        save({ copy: true })
      );
      expect([await save(), await copyTo('')]).toEqual([MODIFIED, 'cancelled']);
      expect([await copyTo('b.MD'), read('b.MD')]).toEqual(['copy', 'new']);
      // A copy has no original whose permissions it could keep, so only its owner may read and
      // write it.
      expectMode(join(root, 'b.MD'), 0o600);
      expect(await copyTo('b.txt')).toBe('请使用原文件格式并选择普通目录。');
      expect([await copyTo('taken.md'), read('taken.md')]).toEqual([
        expect.stringContaining('EEXIST'),
        'old',
      ]);
      // Whether links work or not, neither the refused copies nor the finished one may leave a
      // temporary file.
      expect(fs.readdirSync(root).toSorted()).toEqual(['b.MD', 'taken.md']);
    },
  );
});

test('a file counts as changed when it was written or put there, even with an old time', async () => {
  const path = write('说明.md');
  // The answer is the size if the file changed after `time` or no time is given, and otherwise
  // null. The content is the name: two characters of three bytes and `.md` make 9.
  const sizeSince = (time?: number) => handlers.previewSize(caller, root, [], '说明.md', time);
  const later = Date.now() + 60_000;
  const before = Date.now() - 60_000;
  // The modification time now lies in 1970, but the system's own change time is the present and
  // cannot be set this way. That is how a file from a minute ago or less still counts as changed.
  fs.utimesSync(path, 0, 0);
  expect([await sizeSince(), await sizeSince(before), await sizeSince(later)]).toEqual([
    9,
    9,
    null,
  ]);
});
