import { codeBefore, INTERPRETER } from './codeArguments.ts';
import type { RecipeValues } from './recipe.ts';

/** A name may hold blanks. Those around it are cut off afterwards, not matched: that takes long. */
export const PLACEHOLDER = /\{\{([^{}]+)\}\}/g;

type Quote = "'" | '"';

interface Shell {
  /** Takes the next character's meaning away. */
  escape: string;
  /** How a text stands within quotes so that the shell reads it as nothing but text. */
  inside: Record<Quote, (text: string) => string>;
  /** What makes it hard to tell how the shell reads a place. */
  unclear: RegExp;
  /** `text` stands within single quotes. */
  assign: (name: string, text: string) => string;
}

const apostrophes = /['‘’‚‛]/g;
const quotationMarks = /["“”„]/g;

const bash: Shell = {
  escape: '\\',
  inside: {
    "'": (text) => text.replaceAll("'", String.raw`'\''`),
    '"': (text) => text.replace(/[\\"$`]/g, String.raw`\$&`),
  },
  unclear: /`|<<|\$['"[]|\$\{(?!\w+\})|\(\(|\bcase\b/,
  assign: (name, text) => `${name}=${text}; `,
};

const powerShell: Shell = {
  escape: '`',
  inside: {
    "'": (text) => text.replace(apostrophes, '$&$&'),
    '"': (text) => text.replace(/["“”„`$]/g, '`$&'),
  },
  unclear: /@['"‘’‚‛“”„]|<#|--%/,
  assign: (name, text) => `$${name} = ${text}; `,
};

/** A document within the command, from its mark to the line that ends it. */
const hereDocument = /(?<!<)<<-?[ \t]*(['"\\]?)([\w.-]+)[^\n]*\n/;
const endedDocument = new RegExp(`${hereDocument.source}(?:[^]*?\\n)?\\t*\\2\\n`, 'g');

/** Bash also works out the name of a variable, and what is stored as a number. */
const CALCULATES =
  /\(\(|\[\[|\$\[|\w\[|\b(?:let|read)\b|(?:\[|\btest|\bprintf)\s.*-v\b|\b(?:declare|typeset|local)\s+-\w*i/;

type Place = Quote | 'comment' | 'document' | undefined;

/**
 * Where the shell stands behind `command`: within quotes, or among words. `$(` and a backtick begin
 * a command of its own, with its own quotes up to the mark that ends it.
 */
function placeBehind(command: string, escape: string): Place {
  const open: (Quote | ')' | '`')[] = [];
  for (let at = 0; at < command.length; at++) {
    const mark = command[at];
    const inner = open.at(-1);
    if (mark === escape && inner !== "'") at++;
    else if (mark === '`' && inner !== "'" && open.includes('`')) open.length = open.indexOf('`');
    else if (mark === inner) open.pop();
    else if (inner === "'") continue;
    else if (mark === '`') open.push(mark);
    else if (mark === '(' && inner === ')') open.push(')');
    else if (mark === '$' && command[at + 1] === '(') {
      open.push(')');
      at++;
    } else if (mark === '"' || (mark === "'" && inner !== '"')) open.push(mark);
    else if (mark === '#' && inner !== '"' && /^$|[\s;&|()]/.test(command[at - 1] ?? '')) {
      const end = command.indexOf('\n', at);
      if (end < 0) return 'comment';
      at = end;
    }
  }
  const inner = open.at(-1);
  return inner === "'" || inner === '"' ? inner : undefined;
}

function placeIn(before: string, { escape }: Shell): Place {
  // PowerShell takes typographic quotation marks for plain ones.
  if (escape === '`') {
    return placeBehind(before.replace(apostrophes, "'").replace(quotationMarks, '"'), escape);
  }
  const outside = before.replace(endedDocument, '\n');
  const document = hereDocument.exec(outside);
  if (document?.[1]) throw new Error('工作流的检查命令在不替换变量的文档（<<）里使用了参数。');
  return document ? 'document' : placeBehind(outside, escape);
}

const CLOSED = String.raw`'[^']*'|"(?:\\[^]|[^"\\])*"|\\[^]`;
const OPEN = String.raw`(?:'(?<single>[^']*)|"(?<double>(?:\\[^]|[^"\\])*))?$`;
const TAKES_LINE = String.raw`(?:eval|trap|ssh|iex|[Ii]nvoke-[Ee]xpression|(?:powershell|pwsh)[^\n;&|'"]*?\s-(?:c|[Cc]ommand))`;
/** Programs that take a text as commands, up to a place in that text. */
const PROGRAM = new RegExp(
  [
    String.raw`(?<![\w.-])(?:${TAKES_LINE}\s+(?<line>(?:${CLOSED}|[^'"\\\n;&|])*)`,
    String.raw`${INTERPRETER}(?:\.exe)?(?:\s+-\S*)*?\s*(?:\s-(?:\w*[cepr]|-eval|-print)\s+|<<<\s*)(?<word>(?:${CLOSED}|[^\s'"\\])*))${OPEN}`,
  ].join('|'),
);
/** A document that an interpreter runs, up to a place in it. */
const RUN_DOCUMENT = new RegExp(
  String.raw`(?<![\w.-])(?:${INTERPRETER}(?:\s+-\S*)*(?:\s+-s?\s[^\n;&|]*)?|ssh\s[^\n;&|]*)\s*${hereDocument.source}(?<document>[^]*)$`,
);
const ENDS_TEXT = /['"`$\\\r\n]/;
const BEGINS_COMMAND = /[;&|<>(){}]/;

/** PowerShell's signs in the places of those that bash has. */
const asInBash = (text: string) =>
  text
    .replace(apostrophes, "'")
    .replace(quotationMarks, '"')
    .replaceAll('\\', '/')
    .replaceAll('`', '\\');

/**
 * Whether a value behind `before` could add something to the text that another program runs: the
 * quotes of this shell say nothing there. Who leaves the whole text to the value means a command.
 */
function addsToProgram(
  before: string,
  value: string,
  after: string,
  findCode = codeBefore,
): boolean {
  const { line = '', word = '', single, double } = PROGRAM.exec(before)?.groups ?? {};
  const inProgram = single ?? double?.replace(/\\(["\\$`])/g, '$1') ?? '';
  const isKnown = `${line}${word}${inProgram}`.trim() !== '';
  const document = RUN_DOCUMENT.exec(before.replace(endedDocument, '\n'))?.groups?.['document'];
  const text = document ?? (isKnown ? inProgram : findCode(before, after));
  if (text === undefined) return false;
  const isNested = PROGRAM.test(text) || codeBefore(text, after) !== undefined;
  const isQuoted = !isNested && /^['"]$/.test(placeBehind(text, '\\') ?? '');
  // `git` runs a setting that begins with this mark.
  if (text.endsWith('=') && value.startsWith('!')) return true;
  return ENDS_TEXT.test(value) || (!isQuoted && BEGINS_COMMAND.test(value));
}

/** The script of `sed` up to a place in it; files may follow it. */
const SED = new RegExp(
  String.raw`(?<![\w.-])g?sed(?:(?:\s+-\S+)*|(?:${CLOSED}|[^'"\\\n;&|])*\s-\w*e)\s+(?<word>(?:${CLOSED}|[^\s'"\\])*)${OPEN}`,
);
/** The sign that parts the pieces of a command: "/", or what its writer has chosen. */
const SED_MARK = /(?:^|[\s;{}!,\d$'"])(?:[sy]([^\w\s])|\\([^\w\s])|(\/))/g;

/** Whether a value would end the piece that it stands in: `sed` has commands that run others. */
function endsSedPiece(before: string, value: string, after: string): boolean {
  const found = SED.exec(before)?.groups;
  if (!found) return false;
  const script = `${found['word']}${found['single'] ?? found['double'] ?? ''}`;
  if (script === '' && /^(?:['"\s]|$)/.test(after)) return false;
  const marks = [...script.matchAll(SED_MARK)].flatMap(([, ...signs]) => signs.filter(Boolean));
  if (marks.length === 0) return !/^[\d$]*$/.test(value);
  return [...marks, '\n'].some((mark) => value.includes(mark)) || endsInEscape(value, '\\');
}

/** Whether the first sign behind `command` would lose its meaning. */
function endsInEscape(command: string, escape: string): boolean {
  let count = 0;
  while (command.at(-1 - count) === escape) count++;
  return count % 2 === 1;
}

/** The variable's value in that place. It is never read as a command, wherever its name stands. */
function variableIn(place: Place, name: string): string {
  if (place === '"' || place === 'document') return `\${${name}}`;
  return place === "'" ? `'"\${${name}}"'` : `"\${${name}}"`;
}

/**
 * The command with its values in place of `{{ key }}`. Each stays one text, within quotes and
 * without them: whoever gives a value cannot add a command.
 */
export function fillCommand(
  command: string,
  values: RecipeValues,
  platform: NodeJS.Platform = process.platform,
): string {
  const shell = platform === 'win32' ? powerShell : bash;
  const variables = new Map<string, string>();
  const filled = command.replace(PLACEHOLDER, (mark, name: string, at: number) => {
    const key = name.trim().normalize();
    const value = Object.hasOwn(values, key) ? values[key] : undefined;
    if (value === undefined) return mark;
    // Where bash calculates, it runs the commands in the brackets of a text, however it is quoted.
    if (shell === bash && CALCULATES.test(command) && /\[[^]*(?:\$[({]|`)/.test(value)) {
      throw new Error(`参数“${key}”的值里有 [ 和一条命令，工作流的检查命令不能用它计算。`);
    }
    const before = command.slice(0, at);
    const after = command.slice(at + mark.length);
    // The folders of a path end no text, but a last backslash takes the next quote away.
    const path = value.replace(/\\(?!$)/g, '/');
    const isRefused =
      shell === bash
        ? addsToProgram(before, value, after) || endsSedPiece(before, value, after)
        : addsToProgram(asInBash(before), path, asInBash(after), () => undefined);
    if (isRefused) {
      throw new Error(
        `参数“${key}”的值里有引号或其他能变成命令的符号，工作流的检查命令不能把它写进另一段程序。`,
      );
    }
    const place = placeIn(before, shell);
    // Another line of the value would be a command.
    if (place === 'comment') return mark;
    // A doubled escape sign stands for itself.
    const start = place !== "'" && endsInEscape(before, shell.escape) ? shell.escape : '';
    const text = `'${shell.inside["'"](value)}'`;
    if (shell.unclear.test(command)) {
      const variable = variables.get(key) ?? `recipe_value_${variables.size + 1}`;
      variables.set(key, variable);
      return start + variableIn(place, variable);
    }
    return start + (place === "'" || place === '"' ? shell.inside[place](value) : text);
  });
  const assignments = [...variables].map(([key, variable]) =>
    shell.assign(variable, `'${shell.inside["'"](values[key] ?? '')}'`),
  );
  return assignments.join('') + filled;
}
