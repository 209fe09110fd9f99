import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { fillCommand } from './fillCommand.ts';

const value = String.raw`a  b'; echo "$HOME" \ $(id) ${'`id`'} \"`;
const shells = ['/bin/sh', '/bin/bash'].filter((path) => existsSync(path));

test.each([
  ['printf %s {{ text }}'],
  ['printf %s "{{text}}"'],
  [`printf %s '{{ text }}'`],
  [String.raw`printf %s "" \"{{ text }}`],
  [`printf %s "$(printf %s '{{ text }}')"`],
  [`printf %s "$( (printf %s "{{ text }}") )"`],
  [`printf %s "$(printf %s {{ text }})"`],
  [String.raw`printf %s "$(printf %s \$\()"'{{ text }}'`],
  ['printf %s "`printf %s {{ text }}`"'],
  ['printf %s "`printf %s \'{{ text }}\'`"'],
  ['printf %s "`printf %s "{{ text }}"`"'],
  ["# don't\nprintf %s {{ text }}"],
  ['printf %s {{ text }} # {{ text }}'],
  [`printf %s "\${none:-"{{ text }}"}"`],
  ['printf %s "$(cat <<END\n{{ text }}\nEND\n)"'],
  [`cat > /dev/null <<'END'\ndon't\nEND\nprintf %s {{ text }}`],
])('whatever a value holds, %s reads it as text', (command) => {
  const filled = fillCommand(command, { text: value }, 'linux');
  for (const shell of shells) {
    const said = execFileSync(shell, ['-c', filled], { encoding: 'utf8' });
    expect(said.replace(/^(?:"|\$\()/, '')).toBe(value);
  }
});

test.each([
  ["printf %s $'it\\'s {{ text }}'", "\\'; echo ran; $(echo ran >&2)"],
  ['cat <<END\n{{ text }}\nEND', 'END\necho ran >&2'],
  ['printf %s "`printf %s \\`printf %s {{ text }}\\``"', "`echo ran >&2`'; echo ran >&2"],
  ['printf %s "$(case a in a) printf %s {{ text }};; esac)"', "'; echo ran >&2; #"],
  ['[ 1 = 1 ] # {{ text }}', 'a\necho ran >&2'],
  [String.raw`printf %s a\{{ text }}`, ' ; echo ran >&2; '],
  [String.raw`printf %s "a\{{ text }}"`, '"; echo ran >&2; "'],
  ['printf %s ${{ text }}', "\\'; echo ran >&2; #"],
  ['(echo $[{{ text }}+1]) || :', '$(echo ran >&2)'],
])('%s runs nothing of a value', (command, text) => {
  const filled = fillCommand(command, { text }, 'linux');
  const run = () => execFileSync('/bin/bash', ['-c', `exec 2>&1; ${filled}`], { encoding: 'utf8' });
  expect(run()).not.toMatch(/^ran$/m);
});

test.each([
  ['[[ {{ count }} -eq 1 ]]', 'a[$(id)]'],
  ["cat <<'END'\n{{ count }}\nEND", 'END\nid'],
  ['declare -i n={{ count }}', 'a[$(id)]'],
  ['bash -ec "test -f {{ count }}"', 'a; id'],
  [`find . -exec sh -c "test -f '{{ count }}'" \\;`, "'; id; '"],
  [`sh -c "sh -c 'test {{ count }}'"`, 'a; id'],
  ['eval test -f {{ count }}', 'a; id'],
  [`python3 -c "open('{{ count }}')"`, "a'); import os; ('"],
  [`awk '$1 == "{{ count }}"' list`, '"; system("id")'],
  [`node -p "'{{ count }}'.length"`, "' + require('fs') + '"],
  ['read {{ count }} < list', 'a[$(id)]'],
  ['sed -n "/{{ count }}/p" list', 'a/e id #'],
  ["sed -i -e 's/a/b/' -e s,c,{{ count }}, list", 'd,;e id #'],
  ['sed -n "{{ count }},9p" list', '1e id #'],
  ["git -c alias.x='!test -f {{ count }}' x", 'a; id'],
  ['git -c alias.x={{ count }} x', '!id'],
  ['git config alias.x "!test -f {{ count }}"', 'a; id'],
  ['git submodule foreach "test -f {{ count }}"', 'a; id'],
  ['watch -g "ls {{ count }}"', 'a; id'],
  ['su -c "test -f {{ count }}" lin', 'a; id'],
  [`echo "$(su - lin -c "test '{{ count }}'")"`, "'; id; '"],
  ['sudo python3 -W ignore -c"print({{ count }})"', '__import__("os").system("id")'],
  ['python3 -m timeit "len({{ count }})"', '__import__("os").system("id")'],
  ['python3 -m timeit "{{ count }} + 1"', 'exec(input())'],
  [`sh -c "awk '/{{ count }}/' list"`, 'a/{system($0)}/b'],
  ['{ docker exec web awk /{{ count }}/ list; }', 'a/{system("id")}/b'],
  ["# don't\nawk '/{{ count }}/' list", 'a/{system($0)}/b'],
  ['awk -F: {{ count }}==1 list', 'system("id")'],
  ['cd src && make test FILE={{ count }}', '$(shell id)'],
  ['flock lock -c "test -f {{ count }}"', 'a; id'],
  ['parallel "echo {{ count }}" ::: a b', 'a; id'],
  ['sudo -u lin parallel test -f {{ count }}', 'a; id'],
  ['watch -g ls {{ count }}', 'a; id'],
  ['npx concurrently "npm test" "./serve {{ count }}"', 'a; id'],
  ['./in-container "ls {{ count }}"', 'a; id'],
  ['deno eval "open({{ count }})"', 'exit()'],
  [`sqlite3 list.db "select '{{ count }}'"`, "'||edit('', 'id')||'"],
  ['[ "$(echo "ls {{ count }}" | sh)" ]', 'a; id'],
  ['bash <<< "ls {{ count }}"', 'a; id'],
  ['python3 - list <<END\nopen("{{ count }}")\nEND', '"); import os; ("'],
])('%s takes no value that could run there', (command, count) => {
  expect(() => fillCommand(command, { count }, 'linux')).toThrow('检查命令');
});

test.each([
  [`python3 -c "open('{{ text }}')"`, '报告 (1).json'],
  ['python3 -c "import sys" {{ text }}', "it's"],
  ['bash -c \'test -f "$1"\' _ {{ text }}', "it's; a"],
  ["awk -v n={{ text }} '{ print n }'", "it's"],
  ['bash -c "{{ text }}"', 'npm test && npm run lint'],
  ["sed -n '/^{{ text }}$/p' list", '(报告|计划) 1; $a'],
  [`sed -i 's|^dir=.*|dir={{ text }}|' "src/{{ text }}"`, '/home/lin'],
  ["sed -e 's/a/b/' src/{{ text }}", 'a/b.txt'],
  ['sed -n 1,{{ text }}p list', '20'],
  ['sed -f {{ text }} list', 'a/b.sed'],
  ['sed "{{ text }}" list', 's/a/b/; 2d'],
  ['test -f "src/{{ text }}"', "it's (1).txt"],
  ['test -e "src/{{ text }}" && grep -c "name: {{ text }}" list', "O'Brien; 报告 (1)"],
  ['find . -name "*{{ text }}*" -exec grep -e "a {{ text }}" {} +', "it's"],
  ['ls {{ text }}', "it's (1).txt"],
  ['npm test -- -t "shows {{ text }}"', "O'Brien (1)"],
  ['su -c {{ text }}', 'npm test; npm run lint'],
  ['su -c "test -f {{ text }}"', '报告/计划-1.txt'],
  ['git -c user.name="Dr. {{ text }}" log --grep="a {{ text }}"', "O'Brien"],
  ['docker run -e "NAME={{ text }}" web', "O'Brien"],
  ['python3 -m json.tool "out/{{ text }}.json"', '报告 (1)'],
  ["awk '{ print }' src/{{ text }}", "it's"],
  ['awk -F: /a/ "src/{{ text }}"', 'a (1).txt'],
  ['awk /{{ text }}/ list', '报告.1'],
  ['make "{{ text }}"', "it's"],
  ['parallel gzip -k {} ::: "{{ text }}.log" b', "it's (1)"],
  ['watch -g -n 5 {{ text }}', 'ls | wc -l'],
  ['grep -r parallel "src/{{ text }}"', "it's (1)"],
  ['node check.js "报告 {{ text }}.docx" "Annual report {{ text }}"', "O'Brien (1)"],
  ['sqlite3 "my {{ text }}.db" .tables', '报告-1'],
  ['echo "{{ text }}" | sh', 'ls; id'],
  ['echo "the {{ text }}" | python3 count.py', "it's (1)"],
  ['python3 count.py <<END\nthe {{ text }}\nEND', "it's (1)"],
])('%s takes a value that adds nothing to the program', (command, text) => {
  expect(fillCommand(command, { text }, 'linux')).not.toBe(command);
});

test('PowerShell has marks of its own, and unknown places stay', () => {
  const fill = (command: string) => fillCommand(command, { file: `it’s $a` }, 'win32');
  expect(fill(`Test-Path {{ file }}, "{{ file }}", '{{ other }}'`)).toBe(
    "Test-Path 'it’’s $a', \"it’s `$a\", '{{ other }}'",
  );
  expect(fill('Test-Path “{{ file }}”')).toBe('Test-Path “it’s `$a”');
  expect(fill('echo @"\n{{ file }}\n"@')).toBe(
    `$recipe_value_1 = 'it’’s $a'; echo @"\n\${recipe_value_1}\n"@`,
  );
});

test.each([
  [`python -c "open('{{ text }}')"`, "'); import os; ('"],
  [`python.exe -c "f('{{ text }}', 'b')"`, 'C:\\work\\'],
  ['powershell -NoProfile -Command "dir {{ text }}"', 'a; calc'],
  ['powershell.exe -ExecutionPolicy Bypass -c dir {{ text }}', 'a; calc'],
  ['iex "dir {{ text }}"', 'a; calc'],
])('in PowerShell %s takes no value that could run there', (command, text) => {
  expect(() => fillCommand(command, { text }, 'win32')).toThrow('检查命令');
});

test.each([
  [`python -c "open(r'{{ text }}')"`, 'C:\\工作\\报告 (1).json'],
  ['Test-Path "src\\{{ text }}"', "it's (1)"],
  ['if (Get-Item * | Where-Object { $_.Name -ne "{{ text }}" }) { exit 1 }', "it's; (1)"],
  ['powershell -NoProfile -File "src\\{{ text }}.ps1"', "it's (1)"],
  ['python count.py "src\\{{ text }}"', "it's (1)"],
])('in PowerShell %s takes a value that adds nothing', (command, text) => {
  expect(fillCommand(command, { text }, 'win32')).not.toBe(command);
});
