/*
 * Checks how the instructions of apps and skills are chosen, fetched, shortened to references and
 * put together. The bridge's two catalogue calls are replaced by functions that answer from the
 * shared `cloud` object, so a test changes what the cloud has by assigning new lists. Sizes matter
 * throughout: a session takes at most 60,000 characters, and the fixtures are measured to fall
 * just inside or outside the room that is left.
 */
import { bridge } from '../../../tests/window.ts';
import { beforeEach, expect, test } from 'vitest';
import type { SkillCatalogEntry } from '../../../shared/cloudCatalogs.ts';
import {
  type AppEntry,
  composeAppInstructions,
  marketPromptToApp,
  resolveAppEntry,
  resolveAppSkills,
} from './appInstructions.ts';
import { appendContextSection, splitContextSection } from '../../team/messageSections.ts';
import { type PromptSkillEntry, spellOutCloudTexts } from './catalogInstructions.ts';

const app: AppEntry = {
  id: 'writer',
  icon: '',
  revision: 2,
  title: 'Writer',
  description: 'Writes',
  headline: '',
  placeholder: '',
  instructions: 'Write well.',
  skills: [],
  categories: [],
};
/** The lists of the catalogues have the app without its instructions. */
const listed = { ...app, instructions: '', instructionSize: 11 };

/**
 * The text has exactly `size` characters, which makes the costs in the tests below easy to add up.
 */
const skill = (title: string, size: number, id = title): PromptSkillEntry => {
  const instructions = 'x'.repeat(size);
  return {
    id,
    title,
    description: '',
    category: '办公',
    kind: 'prompt',
    revision: 3,
    instructions,
  };
};
/**
 * The text is empty while its size is known, so code that needs the text has to fetch it.
 */
const unread = { ...skill('周报', 0, 'weekly-report'), instructionSize: 4 };
const browser: SkillCatalogEntry = {
  id: 'browser',
  title: '浏览器',
  description: '',
  category: '网络',
  kind: 'bundled',
  extension: 'orvane-browser',
};

/** What the cloud has now. */
const cloud: { apps: AppEntry[]; skills: SkillCatalogEntry[] } = { apps: [], skills: [] };
// `cloud.apps` is looked up at each call, so lists assigned later in a test take effect.
bridge.orvaneGetAppCatalog = async (id) => cloud.apps.filter((entry) => entry.id === id);
bridge.orvaneGetSkillCatalog = async (ids) =>
  cloud.skills.filter(({ id }) => !ids || ids.includes(id));
beforeEach(() => {
  cloud.apps = [app];
  cloud.skills = [{ ...unread, instructions: 'Sum' }];
});

test('a model that takes over from the cloud is told once what the chat refers to', async () => {
  // The first two references can be read. The third names a skill that the cloud lacks; its
  // failure is only logged and it adds nothing to the message.
  const earlier = [
    '【云端应用·writer@2】',
    '写\n\n【技能 · 周报】\n【云端技能·weekly-report@3】',
    '【云端技能·gone@1】',
  ];
  const request = `检索请求 ${crypto.randomUUID()}`;
  const sent = await spellOutCloudTexts(appendContextSection('继续', `团队\n${request}`), earlier);
  const texts =
    '【云端应用·writer@2】的正文：\nWrite well.\n\n【云端技能·weekly-report@3】的正文：\nSum';
  expect(splitContextSection(sent)).toEqual({
    content: '继续',
    context: `团队\n${texts}\n${request}`,
  });
  // `sent` now counts as an earlier message and holds both explanations, so neither is repeated.
  // The missing skill is tried again, yields nothing, and the message comes back unchanged.
  expect(await spellOutCloudTexts('再来', [...earlier, sent])).toBe('再来');
});

test.each([
  ['the longer one is named', '按长长长长来写', ['长长长长']],
  ['the shorter one is named', '按短短短短来写', ['短短短短']],
  ['one shares a pair of characters', '写得短短的', ['短短短短']],
  ['none is closer: the order of the catalogue', 'hello', ['长长长长']],
])('the skills that fit beside a long app, when %s', async (_case, message, expected) => {
  // The app leaves 60,000 - 59,000 = 1,000. The skills cost 800 + 4 + 4 = 808 and 300 + 4 + 4 =
  // 308, text, title and a fixed 4, so either fits alone but not both. Whichever ranks first
  // therefore wins.
  cloud.skills = [skill('长长长长', 800), skill('短短短短', 300)];
  const long = { ...app, instructionSize: 59_000, skills: ['长长长长', '短短短短'] };
  const chosen = await resolveAppSkills(long, message);
  expect(chosen.map(({ id }) => id)).toEqual(expected);
});

test('a later skill may still fit, and only what was chosen is read', async () => {
  const [long, longer] = [skill('长长长长', 800), skill('更长更长', 900)];
  cloud.skills = [long, longer, { ...skill('周报', 0), instructionSize: 100 }, browser];
  const asked: unknown[] = [];
  const read = async (ids?: string[]): Promise<SkillCatalogEntry[]> => {
    asked.push(ids);
    return ids ? [skill('周报', 100)] : cloud.skills;
  };
  // Of the room of 1,050 the browser takes 3 + 14 + 28 = 45. From 1,005 the first long skill takes
  // 808 and leaves 197; the next would need 908 and is passed over, while 周报 with 100 + 2 + 4 =
  // 106 still fits.
  const full = {
    ...app,
    instructionSize: 58_950,
    skills: ['周报', '长长长长', '更长更长', 'browser'],
  };
  const chosen = await resolveAppSkills(full, '', read);
  expect(chosen.map(({ id }) => id)).toEqual(['browser', '长长长长', '周报']);
  // The first call reads the whole catalogue; the second asks only for the chosen skill that came
  // without its text.
  expect(asked).toEqual([undefined, ['周报']]);
});

test('the cloud reads references; any other model gets the texts, as long as they are unchanged', async () => {
  const market = marketPromptToApp(unread);
  const instructionsOf = async (entry: AppEntry, isCloud: boolean) =>
    (await resolveAppEntry(entry, isCloud)).instructions;

  expect(await instructionsOf(listed, false)).toBe('Write well.');
  expect(await instructionsOf(market, false)).toBe('Sum');

  // Both revisions move on by one, so the entries chosen earlier no longer match what the cloud
  // returns.
  cloud.apps = [{ ...app, revision: 3 }];
  cloud.skills = [{ ...unread, instructions: 'Sum', revision: 4 }];
  await expect(resolveAppEntry(listed, false)).rejects.toThrow('应用已变更，请重新选择');
  await expect(resolveAppEntry(market, false)).rejects.toThrow('技能已变更，请重新选择');
  await expect(resolveAppSkills({ ...app, skills: ['gone'] }, '')).rejects.toThrow(
    '关联技能已变更，请刷新应用',
  );

  // The references are built from the chosen entry alone, without asking the catalogue, so the old
  // revisions still appear in them.
  expect(await instructionsOf(listed, true)).toBe('【云端应用·writer@2】');
  expect(await instructionsOf(market, true)).toBe('【云端技能·weekly-report@3】');
});

test('a session is told of the skills in the order of the app, and of none that it cannot use', () => {
  const full = { ...app, skills: ['browser', 'weekly-report'] };
  // The skills are passed in the opposite order to the app's list, which shows that the list
  // decides. The Chrome extension is accepted for a skill that asks for `orvane-browser`.
  const skills = [{ ...unread, instructions: 'Sum' }, browser];
  expect(composeAppInstructions(full, skills, ['developer', 'orvane-browser-chrome'])).toEqual({
    title: 'Writer',
    description: 'Writes',
    instructions:
      'Write well.\n\n可使用已启用的技能「浏览器」(orvane-browser-chrome)。\n\n周报\nSum',
  });
  expect(() => composeAppInstructions(full, skills, ['developer'])).toThrow(
    '请先在技能页面启用「浏览器」',
  );
  // A chat for questions only has no tools.
  expect(() => composeAppInstructions(full, skills, [])).toThrow('「浏览器」需要工具');
  // Here `browser` is a prompt skill, so the empty list of extensions does not matter and the
  // length check is reached.
  expect(() => composeAppInstructions(full, [skill('a', 60_000, 'browser'), unread], [])).toThrow(
    '应用和技能的指令过长，请联系管理员精简',
  );
});
