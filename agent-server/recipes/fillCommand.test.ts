import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { fillCommand } from './fillCommand.ts';

const value = String.raw`a  b'; echo "$HOME" \ $(id) ${'`id`'} \"`;

test.each([
  ['printf %s {{ text }}'],
  ['printf %s "{{text}}"'],
  [`printf %s '{{ text }}'`],
  [String.raw`printf %s "" \"{{ text }}`],
  [`printf %s "$(printf %s '{{ text }}')"`],
  [`printf %s "$( (printf %s "{{ text }}") )"`],
  [`printf %s "$(printf %s {{ text }})"`],
  [String.raw`printf %s "$(printf %s \$\()"'{{ text }}'`],
])('whatever a value holds, %s reads it as text', (command) => {
  const filled = fillCommand(command, { text: value }, 'linux');
  const said = execFileSync('/bin/sh', ['-c', filled], { encoding: 'utf8' });
  expect(said.replace(/^(?:"|\$\()/, '')).toBe(value);
});

test('PowerShell has marks of its own, and unknown places stay', () => {
  const command = `Test-Path {{ file }}, "{{ file }}", '{{ other }}'`;
  expect(fillCommand(command, { file: `it’s $a` }, 'win32')).toBe(
    "Test-Path 'it’’s $a', \"it’s `$a\", '{{ other }}'",
  );
});
