/*
 * Runs the skill methods against real files in temporary folders, with a fresh home and project
 * for each test. Most direct are the tests of reading and writing a `SKILL.md` as text; the others
 * write skills to disk and look at what the method table, `availableSkills` or the summon
 * extension makes of them. Helpers build paths below the two skill places, and `home` and
 * `project` are set anew before each test, so paths have to be computed inside a test.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { openSummon } from '../extensions/summon/summon.ts';
import { sourceMethods } from './methods.ts';
import { readSkillText, writeSkillText } from './skillFile.ts';
import { availableSkills } from './skills.ts';

const folder = mkdtempSync(join(tmpdir(), 'skills-'));
afterAll(() => rmSync(folder, { recursive: true }));

let home = '';
let project = '';
beforeEach(() => {
  home = mkdtempSync(join(folder, 'home-'));
  project = mkdtempSync(join(folder, 'project-'));
  // `homedir()` follows `HOME` on Unix and `USERPROFILE` on Windows. `globalPlace` asks for it on
  // every call, so the stub takes effect without loading the modules again.
  vi.stubEnv('HOME', home).stubEnv('USERPROFILE', home);
});

function write(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}
const ofHome = (path: string) => join(home, '.config/agents/skills', path);
const ofProject = (path: string) => join(project, '.nimbrel/skills', path);

/**
 * Calls the table directly. A misspelt method gives undefined instead of an error, because of the
 * `?.`.
 */
async function call(method: string, params = {}): Promise<any> {
  return sourceMethods[`sources/${method}`]?.(params);
}
/**
 * The type leaves out built-in skills, so tests can compare the whole list.
 */
const list = async () => (await call('list', { type: 'skill', projectDir: project })).sources;

const front = (fields: string) => `---\n${fields}\n---\n\n# Title\n\nFirst words.`;
// The bare colon makes the head invalid YAML, which leads to `readBareFields`; its quotes stay
// because they do not enclose the whole value. The name 1.10 would become 1.1 if it were taken as
// a number. Without a description, the heading is passed over and the first plain line is used.
test.each([
  ['plain', front('name: pdf\ndescription: Reads PDF'), 'pdf', 'Reads PDF'],
  ['CRLF', front('name: pdf\ndescription: Reads PDF').replaceAll('\n', '\r\n'), 'pdf', 'Reads PDF'],
  ['a byte order mark', `\uFEFF${front('name: pdf\ndescription: d')}`, 'pdf', 'd'],
  ['quotes', front(`name: "p d"\ndescription: 'It''s "it"'`), 'p d', `It's "it"`],
  [
    'several lines',
    front('name: pdf\ndescription: >-\n  Reads\n\n  PDF\nversion: 1'),
    'pdf',
    'Reads PDF',
  ],
  [
    'a bare colon',
    front('name: pdf\ndescription: Use when: asked\n  for "PDF"\nx: 1'),
    'pdf',
    'Use when: asked for "PDF"',
  ],
  ['a name like a number', front('name: 1.10\ndescription: d'), '1.10', 'd'],
  ['no name', front('description: d\nunknown: [1]'), 'folder', 'd'],
  ['no description', front('name: 表格'), '表格', 'First words.'],
  ['no front matter', '# Title\n\nFirst words.', 'folder', 'First words.'],
])('a SKILL.md with %s', (_, text, name, description) => {
  const content = '# Title\n\nFirst words.';
  expect(readSkillText(text, 'folder')).toMatchObject({ name, description, content });
});

test('a changed skill keeps the fields that only other programs know', () => {
  // The change has no `properties`, so the old document is edited in place: the number keeps its
  // zero and the comment survives. The new description contains a colon and therefore needs
  // quotes.
  const before = front('name: pdf\nversion: 1.10\nuser-invocable: true # here\ndescription: old');
  const change = { name: 'pdf', description: 'new: one', content: 'Do it.' };
  expect(writeSkillText(change, before)).toBe(
    '---\nname: pdf\nversion: 1.10\nuser-invocable: true # here\ndescription: "new: one"\n---\n\nDo it.\n',
  );
});

test('a project has its own skills and those of the user; a broken one hides no other', async () => {
  // This one lies a level deeper, in a folder that is no skill itself. `both` exists in both
  // places in different case, and the project's must win.
  write(ofHome('tools/pdf/SKILL.md'), front('name: pdf\ndescription: of home'));
  write(ofHome('both/SKILL.md'), front('name: both\ndescription: of home'));
  write(ofHome('empty/SKILL.md'), '');
  write(ofHome('binary/SKILL.md'), '\0');
  write(ofProject('both/SKILL.md'), front('name: Both\ndescription: of project'));
  write(ofProject('both/scripts/run.py'), '');
  write(ofProject('both/node_modules/x.js'), '');
  expect(await list()).toMatchObject([
    { name: 'Both', description: 'of project', global: false, supportingFiles: ['scripts/run.py'] },
    { name: 'pdf', global: true, path: ofHome('tools/pdf') },
  ]);
});

test('a skill may be long, but the fields at its head may not, and the user reads why', async () => {
  // The fields take about 489 KB: over the 64 KB for a head, but under the 1 MB for a file. So the
  // first skill fails for its head, while the second has the same lines after the closing `---`,
  // where they are content.
  const fields = Array.from({ length: 50_000 }, (_, count) => `k${count}: 1`).join('\n');
  write(ofProject('many/SKILL.md'), front(`description: d\n${fields}`));
  write(ofProject('long/SKILL.md'), front('description: d') + fields);
  const { skills, faults } = await availableSkills(project);
  expect(faults).toEqual([`${ofProject('many/SKILL.md')}：SKILL.md 开头的字段超过 64 KB。`]);
  expect(skills).toContainEqual(expect.objectContaining({ name: 'long' }));
});

test('a hundred long heads hold nobody up, and hide no skill', async () => {
  // Each head has about 44,000 characters, so five fit into the 262,144 that one search reads as
  // YAML, and the other 95 are read as plain texts. Both ways must give the same name and
  // description.
  const fields = Array.from({ length: 5_000 }, (_, count) => `k${count}: 1`).join('\n');
  // Stands after all the other fields, far beyond the 3,000 characters that the plain reading
  // takes from the start, so it has to be found separately.
  const flag = 'disable-model-invocation: true # by hand';
  const head = `name: "n"\ndescription: Use when asked\n${fields}\n${flag}`;
  for (let count = 0; count < 100; count++) {
    write(ofProject(`s${count}/SKILL.md`), front(head.replace('"n"', `"n ${count}"`)));
  }
  const before = process.threadCpuUsage();
  const { skills } = await availableSkills(project);
  // Microseconds, so the bound is 8 seconds. Processor time of this thread is measured because
  // waiting for the disk or other programs should not count.
  expect(process.threadCpuUsage(before).user).toBeLessThan(8_000_000);
  const read = skills.filter(
    ({ name, description }) => name.startsWith('n ') && description === 'Use when asked',
  );
  expect(read).toHaveLength(100);
  // The flag must hold for heads read either way; one that lost it would show its description
  // here.
  expect(await openSummon().instructions?.(project)).not.toContain('Use when asked');
});

test('the model learns of the skills that it may choose itself, in little room', async () => {
  write(ofHome('release/SKILL.md'), front('description: d\ndisable-model-invocation: true'));
  // Each description has about 1,000 characters, 100,000 in all. Staying under 20,000 while still
  // naming `s100` shows that descriptions are shortened and no skill is dropped from the end.
  for (let count = 1; count <= 100; count++) {
    write(ofHome(`s${count}/SKILL.md`), front(`description: ${'long '.repeat(200)}`));
  }
  const told = (await openSummon().instructions?.(project)) ?? '';
  expect(told).toContain('\n- s100: long long');
  expect(told).not.toContain('release');
  expect(told.length).toBeLessThan(20_000);
});

// Creating symbolic links on Windows usually needs special rights.
test.skipIf(process.platform === 'win32')(
  'links lead to the user’s skills, but not out of a strange project',
  async () => {
    const elsewhere = mkdtempSync(join(folder, 'elsewhere-'));
    write(join(elsewhere, 'SKILL.md'), front('name: linked\ndescription: d'));
    // Two ways out of the project are tried: a link in place of the skill's folder, and a real
    // folder whose `SKILL.md` is a link.
    mkdirSync(ofProject('file'), { recursive: true });
    symlinkSync(elsewhere, ofProject('folder'));
    symlinkSync(join(elsewhere, 'SKILL.md'), ofProject('file/SKILL.md'));
    expect(await list()).toEqual([]);
    // Global skills have no project border, so a linked folder is followed and keeps the path of
    // the link. A linked `SKILL.md` must still stay within its own folder, so `strange` is missing
    // from the list.
    mkdirSync(ofHome(''), { recursive: true });
    symlinkSync(elsewhere, ofHome('linked'));
    mkdirSync(ofHome('strange'));
    symlinkSync(join(elsewhere, 'SKILL.md'), ofHome('strange/SKILL.md'));
    expect(await list()).toMatchObject([{ name: 'linked', global: true, path: ofHome('linked') }]);

    // Here the home folder serves as the project, and its `.nimbrel` leads outside, so creating
    // must fail before any folder is made.
    symlinkSync(elsewhere, join(home, '.nimbrel'));
    const target = { scope: 'projectDir', projectDir: home };
    const skill = { type: 'skill', name: 'new', description: 'd', content: 'c', target };
    await expect(call('create', skill)).rejects.toThrow('指向项目之外');
  },
);

test('a skill is created, changed, exported with its files, deleted and imported', async () => {
  const text = { name: '月度 报告', description: 'd', content: 'Do it.' };
  const target = { scope: 'projectDir', projectDir: project };
  const { source } = await call('create', { type: 'skill', ...text, target });
  expect(source).toMatchObject({ ...text, path: ofProject('月度-报告'), global: false });
  // The same name again is refused, not installed beside the first with a number.
  await expect(call('create', { type: 'skill', ...text, target })).rejects.toThrow('已经有');

  const chosen = { type: 'skill', path: source.path };
  await call('update', { ...chosen, ...text, description: 'better' });
  mkdirSync(join(source.path, 'data'));
  // These bytes are no valid UTF-8, so the file has to travel as base64. The last check compares
  // them after the whole round trip.
  const picture = Buffer.of(0x89, 0x50, 0xff);
  writeFileSync(join(source.path, 'data/logo.png'), picture);
  writeFileSync(join(source.path, 'run.sh'), 'ls', { mode: 0o755 });
  const { json, filename } = await call('export', chosen);
  expect(filename).toBe('月度-报告.skill.json');
  await call('delete', chosen);
  expect(existsSync(source.path)).toBe(false);

  // Goes to the other place, which shows that the archive does not depend on where the skill lay.
  const { sources } = await call('import', { data: json, target: { scope: 'global' } });
  expect(sources).toMatchObject([
    { ...text, description: 'better', global: true, supportingFiles: ['data/logo.png', 'run.sh'] },
  ]);
  expect(readFileSync(ofHome('月度-报告/data/logo.png'))).toEqual(picture);
});

test('only a skill that is there can be changed or deleted', async () => {
  // A real `SKILL.md`, but outside the skills folder. `join` resolves the third path below to this
  // same folder, so the lookup must refuse it for where it lies, not for its spelling.
  write(join(project, 'notes/SKILL.md'), front('name: notes\ndescription: d'));
  for (const path of [
    project,
    join(project, 'notes'),
    ofProject('../../notes'),
    'builtin:web-search',
  ]) {
    await expect(call('delete', { type: 'skill', path })).rejects.toThrow('已不存在');
  }
  expect(existsSync(join(project, 'notes/SKILL.md'))).toBe(true);
});

// The last path differs from the main file only in case, and both would be one file on some
// systems. `con.txt` is a device name on Windows, and `.git` fails for its leading dot.
test.each([
  '../SKILL.md',
  'a/../../SKILL.md',
  '/tmp/SKILL.md',
  'C:/SKILL.md',
  String.raw`..\SKILL.md`,
  '.git/hooks/post-commit',
  'con.txt',
  'skill.md',
])('an import with the file %s writes nothing', async (path) => {
  // The main file comes first and is valid, so the refusal can only be due to the second path.
  const files = ['SKILL.md', path].map((name) => ({ path: name, content: front('name: x') }));
  const data = JSON.stringify({ type: 'skill', version: 1, name: 'x', files });
  const importing = call('import', { data, target: { scope: 'global' } });
  await expect(importing).rejects.toThrow('不允许的文件路径');
  // Not even the parent folder exists, since all paths are checked before `install` runs.
  expect(existsSync(join(home, '.config'))).toBe(false);
});
