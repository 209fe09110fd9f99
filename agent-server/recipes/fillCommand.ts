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

/** The quotes that are open behind `command`. */
function openQuote(command: string, escape: string): Quote | undefined {
  let open: Quote | undefined;
  for (let at = 0; at < command.length; at++) {
    const mark = command[at];
    if (mark === escape && open !== "'") at++;
    else if (mark === open) open = undefined;
    else if (!open && (mark === "'" || mark === '"')) open = mark;
  }
  return open;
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
