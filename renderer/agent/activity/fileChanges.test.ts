import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { detectDeliverables, fileChangesFromToolCall } from './fileChanges.ts';
import type { FileChange } from './lineDiff.ts';
import { lineDiff } from './lineDiff.ts';
import type { JsonObject, Message, ToolResponsePart } from '../message.ts';
import { pathKey, safeHttpUrl, sanitizeOutputPath } from '../paths.ts';

function succeeded(text = '', content?: unknown[], id = 't'): ToolResponsePart {
  return {
    type: 'toolResponse',
    id,
    toolResult: {
      status: 'success',
      value: { content: [{ type: 'text', text }], isError: false },
    },
    ...(content && { metadata: { content } }),
  };
}

const patch = [
  '*** Begin Patch',
  '*** Add File: new.ts',
  '+one',
  '*** Update File: old.ts',
  '@@',
  ' kept',
  '-was',
  '+is',
  '*** Delete File: gone.ts',
  '*** End Patch',
  '',
].join('\r\n');

test.each<[string, string, JsonObject, ToolResponsePart, FileChange[]]>([
  [
    'a new file has the lines it was given',
    'developer__write',
    { path: 'a.txt', content: 'x\ny\n' },
    succeeded('Created a.txt (2 lines)'),
    [{ kind: 'create', path: 'a.txt', added: 2, removed: 0, diff: '+x\n+y' }],
  ],
  [
    'the tool knows better how much it wrote',
    'developer__write',
    { path: 'a.txt', content: 'x\ny\n' },
    succeeded('Created a.txt (3 lines)'),
    [{ kind: 'create', path: 'a.txt', added: 3, removed: 0 }],
  ],
  [
    'an overwritten file has no counts',
    'developer__write',
    { path: 'a.txt', content: 'x' },
    succeeded('Wrote a.txt'),
    [{ kind: 'edit', path: 'a.txt' }],
  ],
  [
    'an edit counts the changed lines',
    'text_editor',
    { command: 'str_replace', path: 'a.txt', old_str: 'a\nb\nc', new_str: 'a\nB\nc' },
    succeeded(),
    [{ kind: 'edit', path: 'a.txt', added: 1, removed: 1, diff: '-b\n+B' }],
  ],
  [
    'a text replaced everywhere was replaced nobody knows how often',
    'edit',
    { path: 'a.txt', before: 'a', after: 'b', replace_all: true },
    succeeded(),
    [{ kind: 'edit', path: 'a.txt' }],
  ],
  [
    'reported texts count before arguments, also for an overwritten file',
    'write',
    { path: 'a.txt', content: 'x' },
    succeeded('', [{ type: 'diff', path: '/w/a.txt', oldText: 'y\n', newText: 'x\n' }]),
    [{ kind: 'edit', path: '/w/a.txt', added: 1, removed: 1, diff: '-y\n+x' }],
  ],
  [
    'a patch holds several files',
    'apply_patch',
    { input: patch },
    succeeded(),
    [
      { kind: 'create', path: 'new.ts', added: 1, removed: 0, diff: '+one' },
      { kind: 'edit', path: 'old.ts', added: 1, removed: 1, diff: '@@\n kept\n-was\n+is' },
      { kind: 'delete', path: 'gone.ts' },
    ],
  ],
  ['a trial changes nothing', 'delete_file', { path: 'a.txt', dryRun: true }, succeeded(), []],
])('%s', (_name, tool, args, response, expected) => {
  expect(fileChangesFromToolCall(tool, args, response)).toEqual(expected);
});

test('line counts are the smallest possible, as git finds them, and the diff leads to the new text', () => {
  const folder = mkdtempSync(join(tmpdir(), 'line-diff-'));
  const pairs = Array.from({ length: 60 }, (_, index) => {
    // Few different lines make many ways to match them.
    const text = (seed: number) =>
      Array.from({ length: (seed * 7) % 30 }, (_line, at) => 'abcd'[(at * seed * seed + at) % 4]);
    return { name: `${index}`, before: text(index + 1), after: text(index * 3 + 2) };
  });
  for (const side of ['before', 'after'] as const) {
    mkdirSync(join(folder, side));
    for (const pair of pairs) {
      writeFileSync(join(folder, side, pair.name), pair[side].map((line) => `${line}\n`).join(''));
    }
  }
  const options = ['diff', '--no-index', '--minimal', '--numstat', '--no-renames'];
  const { stdout } = spawnSync('git', [...options, 'before', 'after'], {
    cwd: folder,
    encoding: 'utf8',
  });
  rmSync(folder, { recursive: true });
  const counts = new Map(
    stdout
      .trim()
      .split('\n')
      .map((line) => [/\d+\}?$/.exec(line)?.[0].replace('}', ''), line.split('\t').slice(0, 2)]),
  );
  expect(counts.size).toBeGreaterThan(50);
  for (const { name, before, after } of pairs) {
    const change = lineDiff({ kind: 'edit', path: name }, before.join('\n'), after.join('\n'));
    expect([`${change.added}`, `${change.removed}`]).toEqual(counts.get(name) ?? ['0', '0']);
    const side = (mark: string) =>
      (change.diff ?? '')
        .split('\n')
        .filter((line) => line && !line.startsWith(mark))
        .map((line) => line.slice(1))
        .join('');
    expect(before.join('')).toContain(side('+'));
    expect(after.join('')).toContain(side('-'));
  }
});

test('one changed line and a rename throughout a long file are found; what takes too long to compare has no counts', () => {
  const lines = Array.from({ length: 10_000 }, (_, index) => `line ${index}`);
  const change: FileChange = { kind: 'edit', path: 'a' };
  const compare = (next: string[]) => lineDiff(change, lines.join('\n'), next.join('\n'));
  const changed = compare(lines.with(5_000, 'new'));
  expect(changed).toEqual({ ...change, added: 1, removed: 1, diff: '-line 5000\n+new' });
  const renamed = compare(lines.map((line, at) => (at % 3 ? line : line.replace('line', 'row'))));
  expect(renamed).toMatchObject({ added: 3_334, removed: 3_334 });
  expect(compare(lines.toReversed())).toBe(change);
});

function wrote(...steps: [tool: string, path: string][]): Message[] {
  return steps.flatMap(([name, path], index): Message[] => {
    const base = { created: 1, metadata: { userVisible: true, agentVisible: true } };
    const toolCall = { status: 'success', value: { name, arguments: { path } } } as const;
    return [
      { ...base, role: 'assistant', content: [{ type: 'toolRequest', id: `${index}`, toolCall }] },
      { ...base, role: 'user', content: [succeeded('', undefined, `${index}`)] },
    ];
  });
}

test.each<[string, Message[], string, string[]]>([
  [
    'linked files come first, and a bare name stands for the written file',
    wrote(['write', '/w/out/a.md'], ['write', '/w/b.md']),
    'See [the report](b.md) and `a.md`, not [this](https://example.com/x.pdf).',
    ['/w/b.md', '/w/out/a.md'],
  ],
  [
    'a deleted file is not offered, one written again is',
    wrote(
      ['write', 'a.md'],
      ['delete', '/w/a.md'],
      ['write', 'b.md'],
      ['delete', 'b.md'],
      ['write', 'b.md'],
    ),
    '已保存为 a.md',
    ['b.md'],
  ],
  ['a link may lead to a copy', [], '[季度 (2).pptx](季度 (2).pptx)', ['季度 (2).pptx']],
  ['a name after a telling word counts', [], '文档路径：/w/总结 1.docx。其他', ['/w/总结 1.docx']],
  [
    'a word before a blank is no secret, a name that holds one is not listed',
    wrote(
      ['write', 'Basic English.md'],
      ['write', 'password=4711.txt'],
      ['write', 'token = 4711.txt'],
      ['write', 'sk-0123456789ab.txt'],
    ),
    '',
    ['Basic English.md'],
  ],
  [
    'of many files the last forty are left',
    wrote(
      ...Array.from({ length: 45 }, (_, index) => ['write', `${index}.md`] as [string, string]),
    ),
    '',
    Array.from({ length: 40 }, (_, index) => `${index + 5}.md`),
  ],
])('%s', (_name, messages, answer, expected) => {
  expect(detectDeliverables(messages, answer, '/w').map(({ path }) => path)).toEqual(expected);
});

test.each([
  ['<file:///C:%5CUsers%5Cme%5Ca b.md>', 'C:/Users/me/a b.md'],
  ['sandbox:/mnt/data/a.csv', '/mnt/data/a.csv'],
  ['./a.PNG', 'a.PNG'],
  ['C%23学习/C#入门.docx', 'C#学习/C#入门.docx'],
  ['guide.md#part', ''],
  ['guide.md#node.js', ''],
  ['#node.js', ''],
  ['../a.md', ''],
  ['a/%2e%2e/b.md', ''],
  ['//host/a.md', ''],
  ['a.exe', ''],
  ['https://example.com/a.md', ''],
])('the path in %s is "%s"', (text, path) => {
  expect(sanitizeOutputPath(text)).toBe(path);
});

test('one file has one key, however its path is written', () => {
  expect(
    ['/w/x/a.md', 'x/a.md', './x//a.md', '/w2/a.md'].map((path) => pathKey('/w', path)),
  ).toEqual(['x/a.md', 'x/a.md', 'x/a.md', '/w2/a.md']);
  expect(['c:\\W\\X\\a.md', 'x/A.md'].map((path) => pathKey('C:\\w\\', path))).toEqual([
    'x/a.md',
    'x/a.md',
  ]);
});

test('a link that carries a password is no link', () => {
  expect(
    ['HTTPS://example.com', 'https://me:word@example.com', 'file:///a'].map(safeHttpUrl),
  ).toEqual(['https://example.com/', '', '']);
});
