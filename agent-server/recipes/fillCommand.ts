import type { RecipeValues } from './recipe.ts';

const apostrophes = /['‘’‚‛]/g;
const quotationMarks = /["“”„`$]/g;

/** How a text stands in a command so that the shell reads it as nothing but text. */
const shells = {
  bash: {
    "'": (text: string) => text.replaceAll("'", String.raw`'\''`),
    '"': (text: string) => text.replace(/[\\"$`]/g, String.raw`\$&`),
  },
  powerShell: {
    "'": (text: string) => text.replace(apostrophes, '$&$&'),
    '"': (text: string) => text.replace(quotationMarks, '`$&'),
  },
};
type Quote = keyof (typeof shells)['bash'];

/**
 * The quotes around what follows `command`. Within them `$(` begins a command of its own, with its
 * own quotes up to the bracket that ends it.
 */
function openQuote(command: string, escape: string): Quote | undefined {
  const open: (Quote | ')')[] = [];
  for (let at = 0; at < command.length; at++) {
    const mark = command[at];
    const inner = open.at(-1);
    if (mark === escape && inner !== "'") at++;
    else if (mark === inner) open.pop();
    else if (inner === "'") continue;
    else if (mark === '(' && inner === ')') open.push(')');
    else if (mark === '$' && command[at + 1] === '(') {
      open.push(')');
      at++;
    } else if (mark === '"' || (mark === "'" && inner !== '"')) open.push(mark);
  }
  const inner = open.at(-1);
  return inner === ')' ? undefined : inner;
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
  const isWindows = platform === 'win32';
  const inside = shells[isWindows ? 'powerShell' : 'bash'];
  return command.replace(/\{\{\s*([^{}\s]+)\s*\}\}/g, (mark, key: string, at: number) => {
    const value = Object.hasOwn(values, key) ? values[key] : undefined;
    if (value === undefined) return mark;
    const quote = openQuote(command.slice(0, at), isWindows ? '`' : '\\');
    return quote ? inside[quote](value) : `'${inside["'"](value)}'`;
  });
}
