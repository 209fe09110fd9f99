import { dirname, join, relative, sep } from 'node:path';
import { readPlainFile } from '../../config/plainFile.ts';
import { decodeText } from './textEncoding.ts';
import { matchesItems } from './wildcards.ts';

const NAME = '.gitignore';
const LIMIT_BYTES = 100_000;

/** One character of a name: itself, any, or one of a set such as `[a-z]`. */
const tokenForms = /\\.|\[[!^]?\]?[^\]]*\]|[^]/gu;

function fitsToken(character: string, token: string): boolean {
  if (token === '?') return true;
  if (token.length < 3 || !token.startsWith('[')) return token.at(-1) === character;
  const isNegated = /^\[[!^]/.test(token);
  const set = token.slice(isNegated ? 2 : 1, -1);
  const isListed = [...set.matchAll(/(.)-(.)|(.)/gsu)].some(([, from, to, one]) =>
    one === undefined ? from! <= character && character <= to! : one === character,
  );
  return isListed !== isNegated;
}

interface NamePattern {
  tokens: readonly string[];
  /** The pattern's first and last character, where they are plain: most names differ there already. */
  start: string;
  end: string;
}

interface Rule {
  /** Folders on the way and the entry. */
  names: readonly NamePattern[];
  isException: boolean;
  onlyFolders: boolean;
}

const plainSign = (token = '') => (token.length === 1 && !/[*?]/.test(token) ? token : '');

function readName(name: string): NamePattern {
  const tokens = name.match(tokenForms) ?? [];
  return { tokens, start: plainSign(tokens[0]), end: plainSign(tokens.at(-1)) };
}

const ANY_FOLDERS = readName('**');

function readRule(line: string): Rule[] {
  const isException = line.startsWith('!');
  const pattern = line.replace(/^!/, '').replace(/(?<!\\)\s+$/, '');
  const path = pattern.replace(/^\/|\/$/g, '');
  if (path === '' || pattern.startsWith('#')) return [];
  const names = path.split('/').map((name) => (name === '**' ? ANY_FOLDERS : readName(name)));
  // "a/**" means what is in it.
  if (names.at(-1) === ANY_FOLDERS) names.push(readName('*'));
  const isAnywhere = !pattern.replace(/\/$/, '').includes('/');
  return [
    {
      names: isAnywhere ? [ANY_FOLDERS, ...names] : names,
      isException,
      onlyFolders: pattern.endsWith('/'),
    },
  ];
}

const fitsName = (name: string, { tokens, start, end }: NamePattern) =>
  name.startsWith(start) &&
  name.endsWith(end) &&
  matchesItems(Array.from(name), tokens, '*', fitsToken);

/** Which files the user's version control leaves out, by the `.gitignore` of each folder. */
export class IgnoreRules {
  readonly #folder: string;
  readonly #rules: readonly Rule[];
  readonly #above: IgnoreRules | undefined;

  private constructor(folder: string, text: string, above?: IgnoreRules) {
    this.#folder = folder;
    this.#rules = text.split(/\r?\n/).flatMap(readRule);
    this.#above = above;
  }

  /** The rules of a folder add to those above it. */
  static async in(folder: string, above?: IgnoreRules): Promise<IgnoreRules | undefined> {
    const bytes = await readPlainFile(join(folder, NAME), LIMIT_BYTES).catch(() => undefined);
    const text = bytes && decodeText(bytes)?.text;
    return text ? new IgnoreRules(folder, text, above) : above;
  }

  /** Finds the rules for a folder that somebody names. None of them leaves out the folder itself. */
  static async above(folder: string, isTop: (folder: string) => Promise<boolean>) {
    const way = [folder];
    while (!(await isTop(way[0]!))) {
      const parent = dirname(way[0]!);
      if (parent === way[0]) return undefined;
      way.unshift(parent);
    }
    let rules: IgnoreRules | undefined;
    for (const [index, place] of way.slice(0, -1).entries()) {
      rules = await IgnoreRules.in(place, rules);
      if (rules?.leavesOut(way[index + 1]!, true)) return undefined;
    }
    return rules;
  }

  leavesOut(path: string, isFolder: boolean): boolean {
    const names = relative(this.#folder, path).split(sep);
    const rule = this.#rules.findLast(
      (candidate) =>
        (isFolder || !candidate.onlyFolders) &&
        matchesItems(names, candidate.names, ANY_FOLDERS, fitsName),
    );
    return rule ? !rule.isException : (this.#above?.leavesOut(path, isFolder) ?? false);
  }
}
