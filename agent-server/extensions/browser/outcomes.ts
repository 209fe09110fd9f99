import { readFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { JsonObject, ToolContent, ToolOutcome } from '../../contracts.ts';
import { pictureType } from '../../pictures/pictureType.ts';
import { text } from '../ownTools.ts';

/** Playwright's advice is a command that would fetch and install programs. */
const MISSING = /(?:distribution|Browser) .* is not (?:found|installed)|xecutable doesn't exist/;
const PROFILE_IN_USE = /Browser is already in use for /;

const browserNames = new Map([
  ['msedge', 'Microsoft Edge'],
  ['chrome', 'Google Chrome'],
]);

export function textOf({ content: [first] }: ToolOutcome): string {
  return first?.type === 'content' ? String(first.content['text']) : '';
}

/** Playwright tells why a browser did not start only in the first line of its error. */
const reasonOf = (outcome: ToolOutcome) =>
  (outcome.failed && /^### Error\n(.*)/.exec(textOf(outcome))?.[1]) || '';

export const isProfileInUse = (outcome: ToolOutcome) => PROFILE_IN_USE.test(reasonOf(outcome));

export const foundNoBrowser = (outcome: ToolOutcome) => MISSING.test(reasonOf(outcome));

export function explainMissingBrowser(args: readonly string[]): string {
  const name = args.map((word) => browserNames.get(word)).find(Boolean);
  return `这台电脑上没有找到${name ? ` ${name}` : '所选的浏览器'}，请在「技能」页的「浏览器控制」里启用一个浏览器。`;
}

/** A screenshot with a name comes back as a path alone; the chat shows the picture itself. */
async function namedScreenshot(
  name: string,
  { filename }: JsonObject,
  workingDir: string,
): Promise<ToolContent[]> {
  if (!name.endsWith('__browser_take_screenshot') || typeof filename !== 'string') return [];
  const bytes = await readFile(resolve(workingDir, filename)).catch(() => undefined);
  const mimeType = bytes && pictureType(bytes);
  if (!mimeType) return [];
  // A whole page may be larger than providers take, and they would refuse every later message.
  const annotations = { audience: ['user'] };
  const content = { type: 'image', mimeType, data: bytes.toString('base64'), annotations };
  return [{ type: 'content', content }];
}

/** Adds what Playwright leaves out; of a step that leads to no other page it says nothing at all. */
export async function completed(
  outcome: ToolOutcome,
  name: string,
  input: JsonObject,
  workingDir: string,
): Promise<ToolOutcome> {
  if (outcome.failed) return outcome;
  const said = outcome.content.filter(
    (item) => item.type !== 'content' || item.content['text'] !== '',
  );
  const content = [...said, ...(await namedScreenshot(name, input, workingDir))];
  return { ...outcome, content: content.length > 0 ? content : [text('已完成。')] };
}
