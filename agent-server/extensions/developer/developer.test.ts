import { spawnSync } from 'node:child_process';
import {
  chmod,
  link,
  lstat,
  mkdir,
  mkdtemp,
  open,
  readdir,
  readFile,
  rename,
  rm,
  symlink,
  truncate,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { expectMode } from '../../../tests/expectMode.ts';
import { isRunning } from '../../../tests/isRunning.ts';
import {
  type JsonObject,
  type ToolNotification,
  type ToolOutcome,
  TURN_ENDED,
} from '../../contracts.ts';
import { openDeveloper } from './developer.ts';
import { copyKnownFiles } from './knownFiles.ts';
import { OutputFile } from './outputFile.ts';
import { decodeText, encodeText } from './textEncoding.ts';

const developer = openDeveloper(300);
let folder: string;
/** Where the agent server keeps its data. */
let root: string;
let notifications: ToolNotification[];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'developer-'));
  root = await mkdtemp(join(tmpdir(), 'developer-data-'));
  vi.stubEnv('NIMBREL_PATH_ROOT', root);
  notifications = [];
});

afterEach(async () => {
  vi.useRealTimers();
  await developer.close();
  await rm(folder, { recursive: true });
  await rm(root, { recursive: true });
});

function call(
  tool: string,
  input: JsonObject,
  signal = new AbortController().signal,
  source = developer,
) {
  return source.call(`developer__${tool}`, input, {
    sessionId: 's1',
    workingDir: folder,
    signal,
    notify: (notification) => notifications.push(notification),
  });
}

function textOf(outcome: ToolOutcome): string {
  const [first] = outcome.content;
  return first?.type === 'content' ? String(first.content['text']) : '';
}

/** All that the user was shown of one stream so far. */
function shownOf(stream: string): string {
  return notifications
    .flatMap(({ params }) => params['chunks'] as { stream: string; output: string }[])
    .map((chunk) => (chunk.stream === stream ? chunk.output : ''))
    .join('');
}

test('files are created, edited, read, found and deleted', async () => {
  const path = join(folder, 'notes/plan.md');
  const created = await call('write', { path: 'notes/plan.md', content: 'eins\r\nzwei\r\n' });
  expect(created).toEqual({
    failed: false,
    content: [
      {
        type: 'content',
        content: { type: 'text', text: 'Created notes/plan.md (2 lines)' },
      },
      { type: 'diff', path, oldText: null, newText: 'eins\r\nzwei\r\n' },
    ],
  });
  await call('edit', { path, before: 'eins\nzwei', after: '$& one\ntwo' });
  expect(await readFile(path, 'utf8')).toBe('$& one\r\ntwo\r\n');
  expect(textOf(await call('read_file', { path, offset: 2 }))).toBe('two\r\n[Lines 2 to 2 of 2]');
  expect(textOf(await call('search_files', { pattern: 'TWO' }))).toBe('notes/plan.md:2: two');
  expect(textOf(await call('search_files', { pattern: '*.md' }))).toBe('notes/plan.md');
  expect(textOf(await call('tree', {}))).toBe(`${folder}\n  notes/\n    plan.md`);
  await call('delete_file', { path });
  expect(textOf(await call('tree', {}))).toBe(`${folder}\n  notes/`);
});

test('a search takes patterns and single files, and leaves out what version control does', async () => {
  const files = {
    '.gitignore': '// made by hand\n/dist\n*.py[co]\nlogs/**\n!logs/keep.log\n#x\n',
    'src/a.ts': 'export function readAll(x) {}\nconst f = readAll(y);\n',
    'src/.gitignore': 'made/\n',
    'src/made/b.ts': 'readAll(y)',
    'dist/a.js': 'readAll(y)',
    'a.pyc': 'readAll(y)',
    'logs/other.log': 'readAll(y)',
    'logs/keep.log': 'readAll(y)',
    '发票 1.png': '\0',
  };
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), content);
  }
  await mkdir(join(folder, '.git'));
  const search = async (pattern: string, path?: string) =>
    textOf(await call('search_files', { pattern, ...(path && { path }) })).split('\n');
  const line = 'src/a.ts:2: const f = readAll(y);';
  // A text that could be an expression is first of all a text.
  expect(await search('readAll(y)')).toEqual(['logs/keep.log:1: readAll(y)', line]);
  expect(await search('function \\w+\\(')).toEqual(['src/a.ts:1: export function readAll(x) {}']);
  expect(await search('const|let', 'src/a.ts')).toEqual([line]);
  expect(await search('^keep|发票.*g$')).toEqual(['发票 1.png', 'logs/keep.log']);
  // Not all that lies below a folder of that name.
  expect(await search('src|const f')).toEqual([line]);
  expect(await search('{}\nconst')).not.toContain('Nothing found.');
  expect(await search('src/*.ts')).toEqual(['src/a.ts']);
  expect(await search('**/*.{png,ts}')).toEqual(['发票 1.png', 'src/a.ts']);
  expect(await search('./src/**/A.*')).toEqual(['src/a.ts']);
  expect(await search('src/A.ts')).toEqual(['src/a.ts']);
  // As the next call finds them.
  expect(await search('readAll', 'dist')).toEqual(['dist/a.js:1: readAll(y)']);
  expect(await search('*.js', join(folder, 'dist'))).toEqual(['dist/a.js']);
  await writeFile(join(root, 'a.md'), 'readAll(y)');
  expect(await search('readAll', root)).toEqual([`${root}/a.md:1: readAll(y)`]);
  expect(await search('readAll', 'src')).toHaveLength(2);
  expect(await search('*.pyc')).toEqual(['Nothing found outside of what .gitignore leaves out.']);
  expect(textOf(await call('tree', {}))).toContain('  dist/ …\n');
});

test('in the home folder its user finds own files first, and settings when asked for', async () => {
  vi.stubEnv('HOME', folder).stubEnv('USERPROFILE', folder);
  for (const path of ['.config/tool', '报告']) {
    await mkdir(join(folder, path), { recursive: true });
    await writeFile(join(folder, path, 'a.md'), '');
  }
  const tree = async (path: string) =>
    textOf(await call('tree', { path }))
      .split('\n')
      .slice(1);
  expect(await tree('.')).toEqual(['  报告/', '    a.md', '  .config/ …']);
  expect(await tree('.config')).toEqual(['  tool/', '    a.md']);
});

test('the pictures of a notebook do not fill the conversation, and stay in their file', async () => {
  const picture = `iVBORw0KGgo${'A1b+/'.repeat(20_000)}==`;
  const path = join(folder, 'a.ipynb');
  await writeFile(path, `{\n"image/png": "${picture}", "source": "f(x)"\n}\n`);
  const read = textOf(await call('read_file', { path, offset: 2, limit: 1 }));
  expect(read).toMatch(
    /^"image\/png": "iVBOR\S{35}…\[\d+ more characters .*\]", "source": "f\(x\)"\n/,
  );
  const inspect = (tool: string, input: JsonObject) =>
    developer.inspect!(`developer__${tool}`, { path, ...input }, folder, 's1');
  await expect(inspect('write', { content: read })).rejects.toThrow('would be lost');
  await expect(inspect('edit', { before: '"f', after: read })).rejects.toThrow('would be lost');
  await call('edit', { path, before: 'f(x)', after: 'g(x)' });
  expect(await readFile(path, 'utf8')).toContain(`${picture}", "source": "g(x)"`);
});

test('a search tells which files with text it has not looked into', async () => {
  await writeFile(join(folder, 'contract.docx'), 'PK\0');
  await writeFile(join(folder, 'app.log'), 'line\n'.repeat(500_000));
  await writeFile(join(folder, 'film.mp4'), Buffer.alloc(2_500_000));
  const search = async (pattern: string) => textOf(await call('search_files', { pattern }));
  const unread = '[Not searched, as documents or too large: app.log, contract.docx]';
  expect(await search('甲公司')).toBe(`Nothing found.\n${unread}`);
  expect(await search('*.docx')).toBe('contract.docx');
});

test('an argument that is null counts as left out', async () => {
  await writeFile(join(folder, 'a.txt'), 'a');
  const read = (input: JsonObject) => call('read_file', input).then(textOf);
  expect(await read({ path: 'a.txt', offset: null, limit: null })).toBe('a');
  expect(await read({ path: null })).toContain('at path');
});

test('an expression that would never end is given up', async () => {
  await writeFile(join(folder, 'a.txt'), `${'a'.repeat(50)}!`);
  const found = await call('search_files', { pattern: '(a+)+$' });
  expect(textOf(found)).toContain('takes too long');
});

test('edits of one file that run side by side all stay', async () => {
  const names = ['a', 'b', 'c', 'd'];
  await writeFile(join(folder, 'list'), names.join(' '));
  await Promise.all(
    names.map((name) => call('edit', { path: 'list', before: name, after: name.toUpperCase() })),
  );
  expect(await readFile(join(folder, 'list'), 'utf8')).toBe('A B C D');
});

test('an edit never touches what it does not fully understand', async () => {
  const bytes = Buffer.from([0xc4, 0xe3, 0xba, 0xc3, 0x20, 0x61, 0x20, 0x61]);
  await writeFile(join(folder, 'gbk.txt'), bytes);
  await writeFile(join(folder, 'binary.dat'), 'café a\x01', 'latin1');
  await writeFile(join(folder, 'twice.txt'), 'a a');
  const outcomes = await Promise.all([
    call('edit', { path: 'gbk.txt', before: 'a', after: '😀', replace_all: true }),
    call('edit', { path: 'binary.dat', before: ' a', after: 'b' }),
    call('edit', { path: 'twice.txt', before: 'a', after: 'b' }),
    call('edit', { path: 'twice.txt', before: 'x', after: 'b' }),
    call('edit', { path: 'missing.txt', before: 'x', after: 'b' }),
  ]);
  expect(outcomes.map((outcome) => outcome.failed)).toEqual([true, true, true, true, true]);
  expect(await readFile(join(folder, 'gbk.txt'))).toEqual(bytes);
  expect(await readFile(join(folder, 'twice.txt'), 'utf8')).toBe('a a');
  expect(textOf(await call('read_file', { path: 'gbk.txt' }))).toBe('你好 a a\n[Encoding: GBK]');
  expect(textOf(await call('search_files', { pattern: '你好' }))).toBe('gbk.txt:1: 你好 a a');
});

test('what the user has changed since the agent saw it is never written over', async () => {
  const path = join(folder, 'plan.md');
  const write = async (content: string) => textOf(await call('write', { path, content }));
  const inspect = (chat = 's1') =>
    developer.inspect!('developer__write', { path, content: '' }, folder, chat).then(
      () => 'may be asked about',
      () => 'refused',
    );
  await writeFile(path, 'old');
  expect(await write('of the agent')).toContain('Wrote');
  expect(await write('of the agent again')).toContain('Wrote');

  await writeFile(path, 'of the user');
  expect(await inspect()).toBe('refused');
  expect(await inspect('s2')).toBe('may be asked about');
  await copyKnownFiles('s1', 's2');
  expect(await inspect('s2')).toBe('refused');
  expect(await write('new')).toContain('has changed since you read');
  // An edit keeps the rest, which the agent still does not know.
  await call('edit', { path, before: 'of', after: 'by' });
  expect(await write('new')).toContain('has changed since you read');
  expect(textOf(await call('read_file', { path }))).toBe('by the user');
  expect(await inspect()).toBe('may be asked about');
  expect(await write('new')).toContain('Wrote');
});

test('that a file which the agent has not read is replaced, both user and agent hear', async () => {
  const replace = async (path: string) => {
    const input = { path, content: 'new' };
    const asked = await developer.inspect!('developer__write', input, folder, 's1');
    return [asked.warning, textOf(await call('write', input))];
  };
  await writeFile(join(folder, 'unread.md'), 'precious');
  await writeFile(join(folder, 'read.md'), 'old');
  await writeFile(join(folder, 'empty.md'), '');
  await call('read_file', { path: 'read.md' });
  const answer = 'Wrote unread.md (1 lines; read_file had not shown you what this replaced)';
  expect(await replace('unread.md')).toEqual(['将覆盖已有文件：unread.md', answer]);
  for (const path of ['unread.md', 'read.md', 'empty.md'])
    expect(await replace(path)).toEqual([undefined, `Wrote ${path} (1 lines)`]);
  expect(await replace('new.md')).toEqual([undefined, 'Created new.md (1 lines)']);
});

test('a file that is written where the working folder was says that it is gone', async () => {
  await rename(folder, `${folder}-renamed`);
  onTestFinished(() => rm(`${folder}-renamed`, { recursive: true }));
  const write = async (path: string) => textOf(await call('write', { path, content: '' }));
  expect(await write('a/b.md')).toContain(`The working folder ${folder} was gone`);
  expect(await write('c/d.md')).toBe('Created c/d.md (0 lines)');
});

const hex = (digits: string) => Buffer.from(digits.replaceAll(' ', ''), 'hex');

test.each([
  ['GBK', 'c4e3 0d0a', 'bac3 0d0a 61 0d0a'],
  ['UTF-8 with BOM', 'efbbbf e4bda0 0a', 'efbbbf e5a5bd 0a 61 0a'],
  ['UTF-16 LE', 'fffe 604f 0d00 0a00', 'fffe 7d59 0d00 0a00 6100 0d00 0a00'],
  ['UTF-16 BE', 'feff 4f60 000a', 'feff 597d 000a 0061 000a'],
])('a file in %s keeps its encoding and its line endings', async (name, before, after) => {
  const path = join(folder, 'table.csv');
  const changes = { edit: { before: '你', after: '好\na' }, write: { content: '好\na\n' } };
  for (const [tool, input] of Object.entries(changes)) {
    await writeFile(path, hex(before));
    const read = textOf(await call('read_file', { path }));
    expect(read.replace('\r', '')).toBe(`你\n[Encoding: ${name}]`);
    await call(tool, { path, ...input });
    expect(await readFile(path)).toEqual(hex(after));
  }
});

test.each(['80', 'a2e3'])(
  'a Chinese file whose euro sign is %s gets no other one',
  async (euro) => {
    const path = join(folder, 'price.txt');
    await writeFile(path, hex(`bcdb ${euro}`));
    await call('edit', { path, before: '价€', after: '价€€' });
    expect(await readFile(path)).toEqual(hex(`bcdb ${euro} ${euro}`));
  },
);

test.each(['\uFEFF', '\\uFEFF'])(
  'Excel finds the mark of a new table written as %j',
  async (mark) => {
    await call('write', { path: 'new.csv', content: `${mark}名称\n` });
    expect(await readFile(join(folder, 'new.csv'))).toEqual(Buffer.from('\uFEFF名称\n'));
  },
);

test('what cannot be read in damaged UTF-8 stays when the rest is changed', async () => {
  const path = join(folder, 'a.ini');
  const rest = Buffer.from('\xa9 M\xfcller\n', 'latin1');
  await writeFile(path, Buffer.concat([Buffer.from('Größe=Äpfel, Öl, Süßes, Gemüse\n'), rest]));
  expect(textOf(await call('read_file', { path }))).toMatch(
    /^Größe=Äpfel.*\n� M�ller\n\[Encoding: /,
  );
  const written = await call('write', { path, content: 'Größe=Käse\n� M�ller\n' });
  expect(textOf(written)).toContain('Use edit');
  await call('edit', { path, before: 'Äpfel', after: 'Käse' });
  const edited = Buffer.from('Größe=Käse, Öl, Süßes, Gemüse\n');
  expect(await readFile(path)).toEqual(Buffer.concat([edited, rest]));
});

test('western words with accents are no Chinese, and Chinese beside Latin letters is', async () => {
  const gbk = decodeText(Buffer.of(0xd6, 0xd0))!.encoding;
  const western = 'Größe;Straße;cœur;déjà vu;créée;ÜBER;DESCRIÇÃO;¡Último!;5 €\n';
  const names = ['Núñez', 'Süß', 'Rößler'];
  const chinese = [
    'T恤,20',
    'U盘 32G',
    'A型B型',
    'x轴y',
    'L码,M码',
    'AA制',
    '100元',
    '喆',
    '時間',
    '複製',
    'Lily婷.txt',
    '雯ID',
  ];
  const bytes = [
    Buffer.from(western.replace('œ', '\x9c').replace('€', '\x80'), 'latin1'),
    ...names.map((name) => Buffer.from(name, 'latin1')),
    ...chinese.map((text) => encodeText(text, gbk)!),
  ];
  expect(bytes.map((each) => decodeText(each)?.text)).toEqual([western, ...names, ...chinese]);
  // The same two bytes as 元.
  expect(decodeText(Buffer.from('буква Ԫ'))?.text).toBe('буква Ԫ');

  const path = join(folder, 'towns.csv');
  await writeFile(path, 'München\n', 'latin1');
  await call('edit', { path, before: 'München', after: 'München\nDüsseldorf' });
  expect(await readFile(path, 'latin1')).toBe('München\nDüsseldorf\n');
  // The next reader would take the whole file for Chinese.
  const refused = await call('edit', { path, before: 'München', after: 'MÜnchen ÄÖ' });
  expect(textOf(refused)).toContain('Windows-1252, which lacks a character');
});

test.each([
  ['It’s O’Brien', 'It\x92s O\x92Brien'],
  ['Tea;£5.00', 'Tea;\xa35.00'],
  ['25 °C; 20 m²; §§ 5, 6', '25 \xb0C; 20 m\xb2; \xa7\xa7 5, 6'],
  ['„Über“ – „Gruß“…', '\x84\xdcber\x93 \x96 \x84Gru\xdf\x93\x85'],
  ['l’été « Été » 5,– €', 'l\x92\xe9t\xe9 \xab \xc9t\xe9 \xbb 5,\x96 \x80'],
])('signs of western Windows programs are text: %s', async (line, bytes) => {
  const path = join(folder, 'signs.txt');
  await writeFile(path, `${bytes}\r\nnext\r\n`, 'latin1');
  expect(textOf(await call('search_files', { pattern: line }))).toBe(`signs.txt:1: ${line}`);
  await call('edit', { path, before: 'next', after: '“b” – 5 €' });
  const changed = `${bytes}\r\n\x93b\x94 \x96 5 \x80\r\n`;
  expect(await readFile(path, 'latin1')).toBe(changed);
});

test('what is in an alphabet that nobody knows here is no western text', () => {
  expect(decodeText(Buffer.from('\xcf\xf0\xe8\xe2\xe5\xf2, \xec\xe8\xf0', 'latin1'))).toBeNull();
});

test.each([
  ['c4e3', 'changed from GBK'],
  ['4dfc6e6368656e', 'changed from Windows-1252'],
  ['636166e9 01', 'no known encoding'],
])('writing over %s says that the encoding is another now', async (before, said) => {
  const path = join(folder, 'old.txt');
  await writeFile(path, hex(before));
  expect(textOf(await call('write', { path, content: '😀' }))).toContain(said);
  expect(await readFile(path, 'utf8')).toBe('😀');
});

test.each([
  ['a\r\nb\r\nc\r\n', 'c', 'c\nd\ne', 'a\r\nb\r\nc\r\nd\r\ne\r\n'],
  ['a\r\nb\r\nc', '\nb', '', 'a\r\nc'],
  ['a\r\nb\r\n', 'a\r', 'x\r', 'x\r\nb\r\n'],
  ['a\nb\n', 'a\r\nb', 'x\r\ny', 'x\ny\n'],
  ['a\r\nb\nc\nd\r\ne\r\n', 'b\nc', 'x\ny', 'a\r\nx\ny\nd\r\ne\r\n'],
  ['a\r\nb\r\nc\nd', 'a\nb\nc', 'x', 'x\nd'],
])('in %j an edit of %j to %j follows the line endings', async (content, before, after, edited) => {
  const path = join(folder, 'lines.txt');
  await writeFile(path, content);
  await call('edit', { path, before, after });
  expect(await readFile(path, 'utf8')).toBe(edited);
});

test.each([
  ['a.png', Buffer.from('<html>Not found</html>'), 'text'],
  ['a.gif', Buffer.from('GIF89a is a format;'), 'text'],
  ['a.png', hex('ffd8 ffe0 0002 ffda 0002 00 ffd9'), 'image/jpeg'],
  ['download', hex('89504e470d0a1a0a 00000000 49454e44 ae426082'), 'image/png'],
  ['half.png', hex('89504e470d0a1a0a 0000000d 49484452'), 'failed'],
  ['half.jpg', hex('ffd8 ffe1 0006 ffd8ffd9 ffda 0002 00'), 'failed'],
])('what %s is, its bytes tell', async (path, bytes, kind) => {
  await writeFile(join(folder, path), bytes);
  const { failed, content } = await call('read_file', { path });
  const read = content[0]?.type === 'content' ? content[0].content : {};
  expect(failed ? 'failed' : (read['mimeType'] ?? read['type'])).toBe(kind);
});

test('a line that is cut says so', async () => {
  await writeFile(join(folder, 'one.json'), 'x'.repeat(70_000));
  const read = textOf(await call('read_file', { path: 'one.json' }));
  expect(read.slice(59_999)).toMatch(/^x\n\[Line 1 is cut after 60000 of 70000 characters/);
});

test.each([
  ['edit', { before: 'old', after: 'new' }],
  ['write', { content: 'new text' }],
])('%s keeps the old content whole until the new is, and links and rights', async (tool, input) => {
  const [plain, named, linked] = ['中'.repeat(80), 'named', 'linked'];
  for (const name of [plain, named]) await writeFile(join(folder, name), 'old text');
  await chmod(join(folder, plain), 0o666);
  await link(join(folder, named), join(folder, 'second name'));
  await symlink(plain, join(folder, linked));
  // What a crash would leave on the disk is what was there before.
  const before = await open(join(folder, plain));
  try {
    for (const path of [linked, named]) {
      expect(textOf(await call(tool, { path, ...input }))).toContain(path);
    }
    expect(await before.readFile('utf8')).toBe('old text');
  } finally {
    await before.close();
  }
  for (const name of [plain, named, 'second name']) {
    expect(await readFile(join(folder, name), 'utf8')).toBe('new text');
  }
  expect((await lstat(join(folder, linked))).isSymbolicLink()).toBe(true);
  expectMode(join(folder, plain), 0o666);
  expect(await readdir(folder)).toHaveLength(4);
});

test.runIf(process.platform === 'linux')(
  'on Windows a downloaded file that is edited goes on counting as one',
  async () => {
    const mark = ':Zone.Identifier';
    await writeFile(join(folder, 'a.csv'), 'old');
    await writeFile(join(folder, `a.csv${mark}`), 'ZoneId=3');
    onTestFinished(() => void Object.defineProperty(process, 'platform', { value: 'linux' }));
    Object.defineProperty(process, 'platform', { value: 'win32' });
    await call('edit', { path: 'a.csv', before: 'old', after: 'new' });
    // There it is part of the file and gets the new name with it.
    const beside = (await readdir(folder)).find((name) => name.endsWith(`.tmp${mark}`));
    expect(await readFile(join(folder, beside ?? ''), 'utf8')).toBe('ZoneId=3');
  },
);

test('a huge file is written over without being read whole', async () => {
  const path = join(folder, 'huge.csv');
  await writeFile(path, 'a\r\n'.repeat(400_000));
  await truncate(path, 1_500_000_000);
  const peakKb = process.resourceUsage().maxRSS;
  await call('write', { path, content: 'b\n' });
  expect(await readFile(path, 'utf8')).toBe('b\r\n');
  expect(process.resourceUsage().maxRSS - peakKb).toBeLessThan(300_000);
});

test.runIf(process.platform === 'linux')(
  'a search is not caught by endless files of the system',
  async () => {
    const found = await call('search_files', { pattern: 'not in there', path: '/proc/self/task' });
    expect(textOf(found)).toBe('Nothing found.');
  },
);

test('a command runs in the working folder and shows its output while it runs', async () => {
  await writeFile(join(folder, 'a.txt'), '');
  // It stops in the middle of a character until it is let go on.
  const wait = 'until [ -e go ]; do sleep 0.05; done';
  const command = `ls; printf '\\xe4\\xbd'; ${wait}; printf '\\xa0'; echo no >&2; exit 3`;
  const running = call('shell', { command });
  await expect.poll(() => shownOf('stdout')).toBe('a.txt\n');
  await writeFile(join(folder, 'go'), '');
  const outcome = await running;
  expect(outcome.failed).toBe(true);
  // Two streams have no order between them.
  expect(textOf(outcome)).toMatch(/^a\.txt\n(你no\n|no\n你)\nExit code 3\.$/);
  expect([shownOf('stdout'), shownOf('stderr')]).toEqual(['a.txt\n你', 'no\n']);
  expect(notifications[1]).toMatchObject({
    type: 'live_output',
    params: { sequence: 2, truncated: false },
  });
});

test('cancelling ends everything the command started, also what ignores the signal', async () => {
  const stop = new AbortController();
  // Job control gives what runs in the background a process group of its own.
  const command =
    "set -m; trap '' TERM; (trap '' TERM; echo $BASHPID; sleep 600 & wait; sleep 600) & wait";
  const running = call('shell', { command }, stop.signal);
  await expect.poll(() => notifications.length).toBe(1);
  const pid = Number(shownOf('stdout'));
  expect(isRunning(pid)).toBe(true);
  stop.abort();
  expect((await running).failed).toBe(true);
  await expect.poll(() => isRunning(pid)).toBe(false);
});

test('a program left in the background runs on until the session closes', async () => {
  const outcome = await call('shell', { command: 'sleep 60 & echo $!' });
  const pid = Number.parseInt(textOf(outcome));
  expect(outcome.failed).toBe(false);
  expect(isRunning(pid)).toBe(true);
  await developer.close();
  await expect.poll(() => isRunning(pid)).toBe(false);
});

/** The file of a chat's output that a result names, as the agent reads it: without a question. */
async function outputNamedIn(result: string): Promise<string> {
  const path = /\/\S+\.txt/.exec(result)?.[0];
  const input = { path };
  expect(await developer.inspect!('developer__read_file', input, folder, 's1')).toEqual({});
  expect(await developer.inspect!('developer__read_file', input, folder, 's2')).not.toEqual({});
  return textOf(await call('read_file', input));
}

test('a silent command is handed back and runs on, with its output and its end in a file', async () => {
  const impatient = openDeveloper(0.3);
  const signal = new AbortController();
  const run = (command: string) => call('shell', { command }, signal.signal, impatient);
  const server = await run('echo $$; exec sleep 60');
  const tests = await run('echo begun; until [ -e go ]; do sleep 0.05; done; echo late; exit 3');
  const pid = Number.parseInt(textOf(server));
  try {
    expect([tests.failed, isRunning(pid), impatient.isBusy!()]).toEqual([false, true, true]);
    expect(textOf(tests)).toMatch(/^begun\n\n\[Still running as process \d+/);
    expect(await outputNamedIn(textOf(tests))).toBe('begun');
    // The end of a turn leaves it to the next one.
    signal.abort(TURN_ENDED);
    await writeFile(join(folder, 'go'), '');
    const end = () => outputNamedIn(textOf(tests));
    await expect.poll(end).toBe('begun\nlate\n[Exit code 3.]');
    expect(isRunning(pid)).toBe(true);
  } finally {
    await impatient.close();
  }
  await expect.poll(() => isRunning(pid)).toBe(false);
});

test('who stops the turn also stops a command that was handed back in it', async () => {
  const stop = new AbortController();
  const impatient = openDeveloper(0.3);
  const command = 'echo $$; exec sleep 60';
  const pid = Number.parseInt(textOf(await call('shell', { command }, stop.signal, impatient)));
  expect(isRunning(pid)).toBe(true);
  stop.abort();
  await expect.poll(() => isRunning(pid)).toBe(false);
});

test('an edit that fails for signs that look alike names those of the file', async () => {
  const path = join(folder, 'signs.md');
  await writeFile(path, 'a (x)\r\nIt’s 5\u00a0€\r\n“b”：“c”\r\n');
  const edit = async (before: string) => textOf(await call('edit', { path, before, after: 'd' }));
  const failed = await edit('(x)\nIt\'s 5 €\n"b":"c"');
  const lines = ['"It\\u2019s 5\\u00a0€"', '"\\u201cb\\u201d\\uff1a\\u201cc\\u201d"'];
  expect(failed.split('\n').slice(1)).toEqual(lines);
  await edit(['(x)', ...lines.map((line) => JSON.parse(line))].join('\n'));
  expect(await readFile(path, 'utf8')).toBe('a d\r\n');
  expect(await edit('e')).toMatch(/signs\.md\.$/);
});

test.runIf(spawnSync('python3', ['-V']).status === 0)(
  'a Python script runs to its end when its reader has seen enough',
  async () => {
    vi.stubEnv('PYTHONUNBUFFERED', undefined);
    const script = 'import time; print(1); time.sleep(0.5); print(2); open("imported", "w")';
    await call('shell', { command: `python3 -c '${script}' | head -1` });
    expect(await readdir(folder)).toEqual(['imported']);
  },
);

test.runIf(spawnSync('python3', ['-V']).status === 0)(
  'what a Python script has printed is there when it reaches its time limit',
  async () => {
    vi.stubEnv('PYTHONUNBUFFERED', undefined);
    const script = 'import time; print("step 1"); time.sleep(60)';
    const command = `python3 -c '${script}' || echo failed`;
    expect(textOf(await call('shell', { command, timeout: 1 }))).toMatch(/^step 1\n/);
  },
);

test('the one error among much output is found in its file', async () => {
  const error = 'echo "error: disk on fire" > /dev/stderr';
  const command = `exec 2>&1; seq 20000; ${error}; seq 20001 40000`;
  const result = textOf(await call('shell', { command }));
  expect(result).not.toContain('disk on fire');
  // Every later request holds it again.
  expect(result.length).toBeLessThan(17_000);
  expect(result).toMatch(/^1\n2\n[^]*\n\[… \d+ characters left out[^]*\n39999\n40000\n$/);
  const path = /\/\S+\.txt/.exec(result)![0];
  const found = textOf(await call('search_files', { path, pattern: 'error|fail' }));
  expect(found).toMatch(/^\S+\.txt:\d+: error: disk on fire$/);
  expect(await readFile(path, 'utf8')).toHaveLength(228_894 + 20);
  expectMode(path, 0o600);
});

test('of an endless output the file keeps the start and the latest, and stays readable', async () => {
  const result = textOf(await call('shell', { command: 'seq 8000000' }));
  expect(result).toContain('; more of its start and end is in /');
  const output = await readFile(/\/\S+\.txt/.exec(result)![0], 'utf8');
  expect(output.length).toBeLessThan(20_000_000);
  const [start = '', end = '', ...more] = output.split(/\[… \d+ bytes left out …\]\n/);
  expect(more).toEqual([]);
  const lines = (text: string) => text.trimEnd().split('\n').map(Number);
  for (const part of [lines(start), lines(end)]) {
    expect(part.length).toBe(part.at(-1)! - part[0]! + 1);
  }
  expect([lines(start)[0], lines(end).at(-1)]).toEqual([1, 8_000_000]);
});

test('a progress line that is drawn again and again counts once', async () => {
  const command = String.raw`printf 'a\r\n'; for i in $(seq 3000); do printf "\r%s %%" $i; done; echo`;
  expect(textOf(await call('shell', { command }))).toBe('a\r\n3000 %\n');
});

test('what a background program writes after the call is kept', async () => {
  const command = '(until [ -e go ]; do sleep 0.05; done; printf late) & echo started';
  const result = textOf(await call('shell', { command }));
  expect(result).toMatch(/^started\n/);
  await writeFile(join(folder, 'go'), '');
  await expect.poll(() => outputNamedIn(result)).toBe('started\nlate');
});

test('the output of a program that still runs outlives that of many later ones', async () => {
  const running = new OutputFile('s1', 1);
  for (let pid = 2; pid < 30; pid += 1) new OutputFile('s1', pid).close();
  running.add('Exit code 0.\n', '');
  running.close();
  expect(await readFile(running.path!, 'utf8')).toBe('Exit code 0.\n');
  expect((await readdir(dirname(running.path!))).length).toBeLessThan(25);
});

test('a very long time-out does not end a command at once', async () => {
  const outcome = await call('shell', { command: 'sleep 0.2; echo done', timeout: 3_600_000 });
  expect(textOf(outcome)).toBe('done\n');
});

test('endless output stays bounded and a time-out ends the command', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const running = call('shell', { command: 'yes 0123456789', timeout: 2_500 });
  const hasLatestLines = () => {
    vi.advanceTimersByTime(2_000);
    return notifications.filter(({ params }) => params['truncated']).length > 2;
  };
  await expect.poll(hasLatestLines).toBe(true);
  vi.advanceTimersByTime(2_500_000);
  const output = textOf(await running);
  expect(output.length).toBeLessThan(41_000);
  expect(output).toMatch(/^0123456789\n[^]*characters left out[^]*Ended after 2500 s\.$/);
  const shown = JSON.stringify(notifications).length;
  expect(shown).toBeLessThan(250_000);
  // The user still sees that it goes on.
  const latest = { stream: 'stdout', output: expect.stringMatching(/^\n…\n(?:0123456789\n){9,}/) };
  expect(notifications.at(-1)?.params).toMatchObject({ truncated: true, chunks: [latest] });
});

test('commands see none of the keys of the agent server', async () => {
  const values = {
    NIMBREL_SERVER__SECRET_KEY: 'x1',
    ORVANE_CHANNELS_BRIDGE: 'x2',
    OPENAI_API_KEY: 'x3',
  };
  Object.assign(process.env, values, { MY_TOKEN: 'mine' });
  try {
    const output = textOf(await call('shell', { command: 'env' }));
    expect(output).toContain('MY_TOKEN=mine');
    expect(output).not.toMatch(/=x[123]/);
  } finally {
    for (const name of [...Object.keys(values), 'MY_TOKEN']) delete process.env[name];
  }
});
