import { parse } from 'node:path';

/** The folder after `--dir`, else the terminal's. `args` are those of the program itself. */
export function parseDirArgument(
  args: readonly string[],
  findTerminalFolder = terminalFolder,
): { dirPath: string | null } {
  const at = args.indexOf('--dir');
  const named = at < 0 ? undefined : args[at + 1];
  return { dirPath: named ?? findTerminalFolder() ?? null };
}

/** A whole disk is nothing to work in. */
function terminalFolder(): string | undefined {
  if (!process.stdin.isTTY) return undefined;
  try {
    const folder = process.cwd();
    return folder === parse(folder).root ? undefined : folder;
  } catch {
    return undefined;
  }
}
