/**
 * A folder from a stranger may bring settings that make git run programs or write elsewhere when a
 * branch is switched. The user's own settings go on working.
 */
import { access, lstat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';

/** The filters that people set up for one folder alone: for large files and for encrypted ones. */
const usualFilters =
  /^(?:git-lfs (?:(?:clean|smudge)(?: --skip)? -- %f|filter-process(?: --skip)?)|"?git-crypt"? (?:clean|smudge)(?: --key-name=[\w-]+)?|cat)$/;

/**
 * Settings that name programs, what git would run without them, and the values that do no harm.
 * Large files that their own program has stored cannot be read without it.
 */
const programs: readonly [key: RegExp, usual: string | undefined, harmless: RegExp][] = [
  [/^filter\..*\.(?:clean|smudge|process)$/, '', usualFilters],
  [/^hook\..*\.command$/, 'true', /^true$/],
  // A helper without a path is git's own.
  [/^credential\.(?:.*\.)?helper$/, '', /^[\w-]*$/],
  [/^core\.askpass$/, '', /^$/],
  [/^core\.sshcommand$/, 'ssh', /^ssh$/],
  [/^lfs\.(?:customtransfer\..*\.path|extension\..*\.(?:clean|smudge))$/, undefined, /^$/],
];

/** These mark a partial copy, of which git fetches the rest when it needs it. */
const partial = /^(?:extensions\.partialclone|remote\..*\.(?:promisor|partialclonefilter))$/;

/** Its output is what the functions below read. */
export const listPrograms = [
  'config',
  '--null',
  '--get-regexp',
  String.raw`^(filter|hook|credential|core|lfs|extensions|remote)\.`,
];

function readSettings(listed: string): Map<string, string[]> {
  const settings = new Map<string, string[]>();
  for (const setting of listed.split('\0')) {
    const [key = '', ...lines] = setting.split('\n');
    if (key) settings.set(key, [...(settings.get(key) ?? []), lines.join('\n')]);
  }
  return settings;
}

export const isPartialCopy = (inFolder: string): boolean =>
  [...readSettings(inFolder).keys()].some((key) => partial.test(key));

/** Tells of a switch; one that is written in another way than git does counts as off. */
export const isSwitchedOn = (inFolder: string, key: string): boolean =>
  readSettings(inFolder).get(key)?.at(-1) === 'true';

/**
 * Options that put the user's own programs into the place of those that the folder names. `inFolder`
 * lists what holds there, `elsewhere` what holds outside any repository.
 */
export function replacedSettings(inFolder: string, elsewhere: string): string[] {
  const own = readSettings(elsewhere);
  const all = readSettings(inFolder);
  return [...all].flatMap(([key, values]) => {
    const [, usual, harmless] = programs.find(([pattern]) => pattern.test(key)) ?? [];
    const usersOwn = own.get(key) ?? [];
    const isSafe = values.every((value) => harmless?.test(value) || usersOwn.includes(value));
    if (!harmless || isSafe) return [];
    // Without a filter that it requires git would break off half-way. In an option it would take
    // what follows the first sign for the value.
    const required = all.get(key.replace(/[^.]*$/, 'required'))?.at(-1) ?? 'false';
    if (usual === undefined || key.includes('=') || required !== 'false') {
      throw new Error(`仓库自带的设置 ${key} 会运行程序。确认可信后，请在终端中切换分支。`);
    }
    return [usual, ...usersOwn].flatMap((value) => ['-c', `${key}=${value}`]);
  });
}

/** The folder that the repository belongs to, whatever its settings name as the place of its files. */
export async function findWorkTree(directory: string): Promise<string | undefined> {
  for (let folder = resolve(directory); ; folder = dirname(folder)) {
    const isTop = await access(join(folder, '.git')).then(
      () => true,
      () => false,
    );
    if (isTop) return folder;
    if (dirname(folder) === folder) return undefined;
  }
}

/** A file with a second name counts too: what is written into it stands under both. */
export async function isLink(path: string): Promise<boolean> {
  const found = await lstat(path).catch(() => undefined);
  return !!found && (found.isSymbolicLink() || (found.isFile() && found.nlink > 1));
}
