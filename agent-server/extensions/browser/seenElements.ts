import type { JsonObject } from '../../contracts.ts';
import { isObject } from '../../config/records.ts';

/** Role and name, then among the marks in brackets the reference. Names are quoted as in JSON. */
const ELEMENT =
  /^( *)- '?([a-z]+(?: "(?:\\.|[^"\\])*")?)(?: \[(?!ref=)[^\]]*\])* \[ref=(\w+)\](.*)$/;
const LONGEST_TEXT = 100;

/** What an element without a name holds. */
function textWithin(lines: readonly string[], indent: number): string {
  const end = lines.findIndex((line) => line.search(/\S/) <= indent);
  const inside = lines.slice(0, end < 0 ? undefined : end).join(' ');
  const words = inside.replaceAll(/\[[^\]]*\]/g, '').replaceAll(/\s+/g, ' ');
  return words.trim().slice(0, LONGEST_TEXT).toWellFormed();
}

/** What a snapshot says of the element that a reference stands for. */
export function findElement(snapshot: string, target: string): string | undefined {
  const lines = snapshot.split('\n');
  for (const [index, line] of lines.entries()) {
    const [, indent = '', element = '', ref, rest = ''] = ELEMENT.exec(line) ?? [];
    if (ref !== target) continue;
    if (element.includes('"')) return element.slice(0, LONGEST_TEXT * 2).toWellFormed();
    const inside = [`${indent}  ${rest}`, ...lines.slice(index + 1, index + 9)];
    return `${element} ${textWithin(inside, indent.length)}`.trim();
  }
}

/** All that a call would act on, in the words of the browser's tools. */
export function targetsOf({ target, startTarget, endTarget, fields }: JsonObject): string[] {
  const inForm = Array.isArray(fields)
    ? fields.filter(isObject).map((field) => field['target'])
    : [];
  return [target, startTarget, endTarget, ...inForm].filter((one) => typeof one === 'string');
}
