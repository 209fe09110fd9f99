import type { JsonObject } from '../../contracts.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import { siteName } from './siteName.ts';

/** Role and name, then among the marks in brackets the reference. Names are quoted as in JSON. */
const ELEMENT =
  /^( *)- '?([a-z]+)( "(?:\\.|[^"\\])*")?(?: \[(?!ref=)[^\]]*\])* \[ref=(\w+)\](.*)$/s;
const LONGEST_TEXT = 100;

const OPEN_DIALOG = /\n- \["\w+" dialog with message (".*")\]: can be handled/s;

/** Each role has a name of its own, so that a changed role is a changed question. */
const roleNames: ReadonlyMap<string, string> = new Map([
  ['generic', '元素'],
  ['button', '按钮'],
  ['link', '链接'],
  ['textbox', '输入框'],
  ['searchbox', '搜索框'],
  ['checkbox', '复选框'],
  ['radio', '单选框'],
  ['switch', '开关'],
  ['combobox', '下拉框'],
  ['option', '选项'],
  ['tab', '选项卡'],
  ['menuitem', '菜单项'],
  ['slider', '滑动条'],
  ['img', '图片'],
  ['listitem', '列表项'],
  ['cell', '单元格'],
]);

/** What the browser itself says of its current tab; what it did not say for certain is missing. */
export interface Look {
  page?: string;
  tree?: string;
  dialog?: string;
}

/**
 * Beside the browser's own lines stand titles, dialogs and names that others chose. None can take the
 * place of such a line: of two that look alike, neither counts.
 */
function onlyLine(text: string, form: RegExp): string | undefined {
  const found = text.split('\n').filter((line) => form.test(line));
  return found.length === 1 ? found[0] : undefined;
}

/** In several lines a text could speak in the place of the question that names it. */
export const onOneLine = (text: string) => text.replaceAll(/\s+/g, ' ');

const siteOf = (address: string | undefined): Look => (address ? { page: siteName(address) } : {});

export function readSnapshot(text: string): Look {
  const [, address] = onlyLine(text, /^- Page URL: /)?.split('- Page URL: ') ?? [];
  const [, tree] = onlyLine(text, /^### Snapshot$/) ? text.split('\n### Snapshot\n') : [];
  return { ...siteOf(address), ...(tree && { tree }) };
}

/** What has happened since the browser was last asked, such as a download that has ended. */
export const readEvents = (text: string): string[] => text.split(/^### Events\n/m).slice(1);

/** Titles and addresses could hold what stands between them: then nobody knows which is which. */
export function readTabs(text: string): Look {
  const [before, address, more] = onlyLine(text, /^- \d+: \(current\) /)?.split('](') ?? [];
  // An open dialog lets the browser read no title.
  const isUntitled = before?.endsWith(' [') && /^### Modal state$/m.test(text);
  const [, dialog] = OPEN_DIALOG.exec(text) ?? [];
  return {
    ...((more === undefined || isUntitled) && siteOf(address?.replace(/\)[^)]*$/, ''))),
    ...(dialog && { dialog: onOneLine(dialog) }),
  };
}

/** The line of the element that a reference stands for, and those of all that it holds. */
function linesOf(snapshot: string, target: string): string[] {
  const lines = snapshot.split('\n');
  const from = lines.findIndex((line) => ELEMENT.exec(line)?.[4] === target);
  if (from < 0) return [];
  const indent = lines[from]?.search(/\S/) ?? 0;
  const end = lines.findIndex((line, index) => index > from && line.search(/\S/) <= indent);
  return lines.slice(from, end < 0 ? undefined : end);
}

/** What a snapshot says of the element that a reference stands for. */
export function findElement(snapshot: string, target: string): string | undefined {
  const [line, ...inside] = linesOf(snapshot, target);
  if (line === undefined) return undefined;
  const [, , role = '', name, , rest = ''] = ELEMENT.exec(line) ?? [];
  // The kind stands behind a Chinese word: only English keeps a space there.
  const kind = roleNames.get(role) ?? ` ${role}`;
  if (name) return kind + name.slice(0, LONGEST_TEXT * 2).toWellFormed();
  // An embedded page chooses its base address itself.
  const words = [rest, ...inside.slice(0, 8)]
    .join(' ')
    .replaceAll(/\[[^\]]*\]|- \/baseURI: \S*/g, '');
  return `${kind} ${onOneLine(words).trim().slice(0, LONGEST_TEXT).toWellFormed()}`.trimEnd();
}

/** Anything else that a call names is a selector. */
const MARK = /^(?:f(\d+))?e\d+$/;

export const isMark = (target: string) => MARK.test(target);

/** Each page that a tab opens has a number, and each page within it a higher one. */
const pageOf = (mark: string) => Number(MARK.exec(mark)?.[1] ?? 0);

/** The number of the page itself, to which the first mark always belongs. */
function outerPage(snapshot: string): number {
  const first = snapshot.split('\n').find((line) => ELEMENT.test(line));
  return first === undefined ? Infinity : pageOf(ELEMENT.exec(first)?.[4] ?? '');
}

/** Whether a call may meet a page within the page, which may be of any site. */
export function isEmbedded(snapshot: string, target: string): boolean {
  return (
    (isMark(target) && pageOf(target) !== outerPage(snapshot)) ||
    linesOf(snapshot, target).some((line) => /^ *- '?iframe\b/.test(line))
  );
}

/** Whether a mark of the page itself or of an earlier one, not of a frame in it, leads nowhere. */
export function isGone(snapshot: string, target: string): boolean {
  return (
    isMark(target) && pageOf(target) <= outerPage(snapshot) && !snapshot.includes(`[ref=${target}]`)
  );
}

const MONEY =
  /\p{Sc}|(?<!单)元(?!素)|[圆块万亿币钱]|(?<![a-z])(?:usdt?|cny|rmb|eur|gbp|hkd|jpy|twd)(?![a-z])/iu;
const TIME = /(?<!\d)\d{1,2}(?:(?::[0-5]\d)+| ?分 ?\d{1,2} ?秒)(?!\d)/g;

/** An element's text without the numbers that go on by themselves. Amounts stay. */
function withoutCounts(found: string): string {
  const text = found.replaceAll(TIME, '0');
  if (MONEY.test(text)) return text;
  return text.replaceAll(/\d+(?:[.,\s]\d+)*/g, (number) =>
    number.replaceAll(/\D/g, '').length > 3 ? number : '0',
  );
}

/** Whether an element differs at most in what counts on, such as the time that is left. */
export const isSameButNumbers = (one: string, other: string) =>
  withoutCounts(one) === withoutCounts(other);

/**
 * Ends a selector, so that it finds nothing while the tab shows another site (`keepToSite.ts`). One
 * of the four always counts, whichever quotation mark the selector leaves open.
 */
function tieTo(site: string): string {
  const part = `allowed-site=${encodeURIComponent(site).replaceAll("'", '%27')}`;
  return [`${part}"`, `${part}'`, `${part}\``, part].join(' >> ');
}

/** A model may write its selectors in Playwright's own language as well: in that of C# with capitals. */
const LOCATOR = /^\s*([A-Z])?\w+\s*\(/;

function tied(selector: string, tie: string): string {
  const locator = LOCATOR.exec(selector);
  if (!locator) return `${selector} >> ${tie}`;
  return `${selector}.${locator[1] ? 'Locator' : 'locator'}(${JSON.stringify(tie)})`;
}

/** The same call, whose selectors lead to nothing while the tab shows another site. */
export const tiedTo = (site: string, input: JsonObject): JsonObject =>
  JSON.parse(JSON.stringify(input), (name, value) => {
    const isSelector = /^(?:target|startTarget|endTarget)$/.test(name) && value && !isMark(value);
    return isSelector ? tied(value, tieTo(site)) : value;
  });

const TIE = /allowed-site=[^\s"'`\\]+(?:\\?["'`]? >> allowed-site=[^\s"'`\\]+)*/.source;
const TIED = new RegExp(` >> ${TIE}|\\.[Ll]ocator\\(["'\`]${TIE}["'\`]\\)`, 'g');

/** What Playwright says of such a call, as it would of the one that the model has made. */
export const withoutTie = (text: string) => text.replaceAll(TIED, '');

/** All that a call would act on, in the words of the browser's tools. */
export function targetsOf({ target, startTarget, endTarget, fields }: JsonObject): string[] {
  const inForm = Array.isArray(fields)
    ? fields.filter(isObject).map((field) => field['target'])
    : [];
  return [target, startTarget, endTarget, ...inForm].filter((one) => typeof one === 'string');
}
