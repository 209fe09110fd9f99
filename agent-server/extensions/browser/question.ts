/** What the user reads of a call in the browser, and when a change of the page is a new question. */
import type { JsonObject } from '../../contracts.ts';
import {
  findElement,
  isEmbedded,
  isGone,
  isSameButNumbers,
  type Look,
  onOneLine,
  targetsOf,
} from './seenElements.ts';

const ADVICE =
  '请重新读取网页。如果这个元素的文字一直在变，请用其中不变的文字或 CSS 选择器来指定它，例如 text=沪深300。';
export const KEEPS_CHANGING = `要操作的地方一直在变，没有执行。${ADVICE}`;
export const UNKNOWN_SITE =
  '浏览器没有说明当前是哪个网页，没有执行。网页可能没有响应，请稍后重新读取网页，或重新打开它。';

/** Where and on what a call would act. What nobody could check is undefined. */
export interface Sight {
  page: string | undefined;
  dialog: string | undefined;
  elements: readonly { target: string; found: string | undefined; isEmbedded: boolean }[];
}

export function requireMarks({ tree }: Look, input: JsonObject): void {
  const gone = targetsOf(input).find((target) => tree && isGone(tree, target));
  if (gone) throw new Error(`网页上已经没有 ${gone} 这个元素。${ADVICE}`);
}

export function sightOf({ page, tree, dialog }: Look, input: JsonObject): Sight {
  const elements = targetsOf(input).map((target) => ({
    target: onOneLine(target),
    found: tree && findElement(tree, target),
    isEmbedded: tree !== undefined && isEmbedded(tree, target),
  }));
  return { page, dialog, elements };
}

export function tell({ page, dialog, elements }: Sight): string {
  return [
    page ? `当前网页：${page}` : '当前是哪个网页，没有核对过',
    ...(dialog ? [`打开的对话框：${dialog}`] : []),
    ...elements.map(({ target, found }) =>
      found ? `${target} 是${found}` : `${target} 指的是哪个元素，没有核对过`,
    ),
    ...elements
      .filter((element) => element.isEmbedded)
      .map(({ target }) => `${target} 涉及嵌入的网页，它属于哪个网站，没有核对过`),
  ].join('\n');
}

/**
 * What has come of a sight that the user has allowed. What was not checked then covers whatever is
 * found now, but on the same site. What was named and is out of sight now may have become anything.
 */
export function compare(allowed: Sight, now: Sight): 'same' | 'unseen' | 'changed' {
  const elements = allowed.elements.flatMap(({ found, isEmbedded }, index) =>
    found === undefined ? [] : [{ found, isEmbedded, current: now.elements[index] }],
  );
  const isOther =
    now.page !== allowed.page ||
    (now.dialog !== undefined && now.dialog !== allowed.dialog) ||
    elements.some(
      ({ found, current }) =>
        current?.found !== undefined && !isSameButNumbers(found, current.found),
    );
  if (isOther) return 'changed';
  const isUnseen = elements.some(
    ({ isEmbedded, current }) =>
      current?.found === undefined ||
      // When a tab closes, the marks of another page may lie in a page of any site within it.
      (current.isEmbedded && !isEmbedded),
  );
  return isUnseen ? 'unseen' : 'same';
}
