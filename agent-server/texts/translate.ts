/** The code speaks Chinese. Windows in any other language get English for what is known here. */
import { isObject } from '../../shared/jsonObject.ts';
import { english } from './english.ts';

let isChinese = true;

/** A window that tells no language changes nothing. */
export function speakLanguage(language: unknown): void {
  if (typeof language === 'string' && language) isChinese = /^zh\b/i.test(language);
}

interface Template {
  pattern: RegExp;
  text: string;
}

const ownLength = (template: string) => template.replaceAll(/\{\d\}/g, '').length;
const toPattern = (template: string) => {
  const own = template
    .split(/\{\d\}/)
    .map((part) => part.replaceAll(/[$()*+.?[\\\]^{|}]/g, '\\$&'));
  return new RegExp(`^${own.join('([^]*?)')}$`);
};

let templates: Template[] | undefined;
/** Made only where somebody needs them. */
const findTemplates = () =>
  (templates ??= Object.keys(english)
    .filter((template) => template.includes('{0}'))
    .toSorted((a, b) => ownLength(b) - ownLength(a))
    .map((template) => ({ pattern: toPattern(template), text: english[template]! })));

function toEnglish(text: string): string {
  if (!/\p{Script=Han}/u.test(text)) return text;
  if (Object.hasOwn(english, text)) return english[text]!;
  for (const template of findTemplates()) {
    const values = template.pattern.exec(text)?.slice(1);
    if (values) return template.text.replaceAll(/\{(\d)\}/g, (_, at) => toEnglish(values[at]!));
  }
  return text;
}

/** What the user reads of a text of this program; unknown texts stay. */
export const translate = (text: string): string => (isChinese ? text : toEnglish(text));

export function translateAll(value: unknown): unknown {
  if (isChinese) return value;
  if (typeof value === 'string') return toEnglish(value);
  if (Array.isArray(value)) return value.map(translateAll);
  if (!isObject(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, part]) => [name, translateAll(part)]),
  );
}
