/** Options by which a program takes a command or code in the place of a package. */
const codeOptions: Record<string, RegExp> = {
  // "c" may end a row of npm's other short options, and any of them may begin with two dashes.
  npx: /^-+(?:[acdfghlmnpqsvwyBCDEHLOPS?]*c|call?|node-options|(?:script-)?shell)(?:=|$)/,
  jbang: /^-(?:[a-zA-Z]*c|-code?)(?:=|$)/,
};
const optionWithoutValue = /^-+(?:y|yes|q|quiet)$|=/;
const shell = /^(?:(?:ba|da|z|k|c|tc|fi)?sh|cmd|powershell|pwsh)$/i;
const shellCode = /^(?:-[a-z]*c|-[ce]\w*|--command|\/[ckr])(?:=|$)/i;
const interpreter = /^(?:node|bun|deno|tsx|ts-node|python[\d.]*|perl|ruby)$/i;
const interpreterCode = /^(?:-[a-zA-Z]*[cep]|--eval|--print)(?:=|$)/;

/** "/bin/sh", "--entrypoint=bash", "node@22" and "python:3" name programs too. */
const programOf = (arg: string): string =>
  arg
    .replace(/^--[\w-]+=/, '')
    .replace(/^.*[\\/]/, '')
    .replace(/[@:].*$|\.(?:exe|cmd)$/i, '');

/** What stands before the package; behind it follow the options of its program. */
function ownOptions(args: readonly string[]): readonly string[] {
  const takesValue = (arg = '') => arg.startsWith('-') && !optionWithoutValue.test(arg);
  const end = args.findIndex(
    (arg, index) => arg === '--' || !(arg.startsWith('-') || takesValue(args[index - 1])),
  );
  return end < 0 ? args : args.slice(0, end);
}

/** The first argument that makes the next one, or its own value, run as a command or as code. */
export function findCodeArgument(command: string, args: readonly string[]): string | undefined {
  const name = programOf(command);
  const own = codeOptions[name];
  const found =
    (own && ownOptions(args).find((arg) => own.test(arg))) ??
    (name === 'npx' ? args.find((arg) => /^(?:-c|--call)(?:=|$)/.test(arg)) : undefined);
  if (found) return found;
  for (const [index, arg] of args.entries()) {
    const after = args.slice(index + 1);
    const program = programOf(arg);
    if (shell.test(program)) {
      const code = after.find((option) => shellCode.test(option));
      if (code) return code;
    }
    if (interpreter.test(program)) {
      const end = after.findIndex((option) => !option.startsWith('-'));
      const options = end < 0 ? after : after.slice(0, end);
      const code = options.find((option) => interpreterCode.test(option));
      if (code) return code;
    }
  }
  return undefined;
}
