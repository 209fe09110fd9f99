/*
 * Renders the skill picker in a browser against a faked agent and a faked skill market, and checks
 * what `onSelect` receives. `beforeEach` sets up both sources and empties `picked`; single tests
 * then replace the market's answer before they draw. The cases differ mainly in two flags of
 * `draw`: whether the session is a cloud one and whether skills must go as plain text.
 */
import { MemoryRouter } from 'react-router';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { SkillCatalogEntry } from '../../../shared/cloudCatalogs.ts';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { type AcpClient } from '../../agent/connection/acpClient.ts';
import { getAcpClient } from '../../agent/connection/acpConnection.ts';
import type { SourceRecord } from '../../agent/records/sources.ts';
import { type ComposerSelection, withoutTools } from '../sending/selections.ts';
import { SkillPicker } from './SkillPicker.tsx';
import { cloudSessionContext } from './skillSources.ts';

// With `spy` the module keeps its real code, but its exports can be given other results, as
// `beforeEach` does with `getAcpClient`.
vi.mock('../../agent/connection/acpConnection.ts', { spy: true });

const source = (name: string, content: string): SourceRecord => ({
  type: 'skill',
  name,
  description: '',
  content,
  path: `/project/${name}`,
  global: false,
  writable: true,
});
/**
 * The quotes in the first name show whether it is escaped in an instruction. The second text is
 * 3,001 characters long, one past 3,000, and is the one refused where there are no tools.
 */
const sources = [source('say "hi"', '打招呼'), source('long', 'x'.repeat(3_001))];
const weekly: SkillCatalogEntry = {
  id: 'weekly',
  kind: 'prompt',
  title: '周报',
  description: '',
  category: '办公',
  revision: 3,
  instructions: '',
};
const picked: ComposerSelection[] = [];

beforeEach(() => {
  // Emptied in place, since the `onSelect` of every drawing pushes into this same array.
  picked.length = 0;
  const sourcesList_unstable = async ({ type }: { type?: string | null }) => ({
    sources: type === 'skill' ? sources : [],
  });
  vi.mocked(getAcpClient).mockResolvedValue({
    nimbrel: { sourcesList_unstable },
  } as unknown as AcpClient);
  // The plain list comes without instructions; they are there only when asked for by id. A picked
  // market skill that carries its text therefore proves the second request.
  bridge.orvaneGetSkillCatalog = async (ids) => [
    { ...weekly, instructions: ids ? '先列要点。' : '' },
  ];
});

const draw = (isCloud = false, isInline = false) =>
  renderScreen(
    <MemoryRouter>
      <cloudSessionContext.Provider value={isCloud}>
        <SkillPicker
          workingDir="/project"
          close={() => undefined}
          onSelect={(selection) => picked.push(selection)}
          inlineSources={isInline}
        />
      </cloudSessionContext.Provider>
    </MemoryRouter>,
  );

const loaded = '【技能 · 周报】\n先列要点。\n';
// The columns are a title, the button to click, `isCloud`, `isInline` and the expected
// instruction. A string must match in full, a pattern just somewhere in the text.
test.each([
  ['is loaded by the agent', /^say/, false, false, /load_skill 加载技能 "say \\"hi\\""，/],
  ['goes as a text where there are no tools', /^say/, false, true, '【技能 · say "hi"】\n打招呼\n'],
  ['of the market goes as a text', /^周报/, false, false, loaded],
  ['of the market is named to the cloud', /^周报/, true, false, /【云端技能·weekly@3】/],
])('a skill %s', async (_way, name, isCloud, isInline, instruction) => {
  await draw(isCloud, isInline);
  await page.getByRole('button', { name }).click();
  // Polled, because a market skill reaches `picked` only after its instructions have been fetched.
  await expect.poll(() => picked).toHaveLength(1);
  expect(picked[0]!.instruction).toEqual(
    typeof instruction === 'string' ? instruction : expect.stringMatching(instruction),
  );
});

test('a skill that was picked before the tools went goes as a text all the same', async () => {
  await draw();
  await page.getByRole('button', { name: /^say/ }).click();
  // Drawn with tools, the selection must also carry the skill's text, or `withoutTools` could not
  // turn it into one afterwards.
  expect(withoutTools(picked)[0]?.instruction).toBe('【技能 · say "hi"】\n打招呼\n');
});

test('without tools a long skill cannot be picked', async () => {
  await draw(false, true);
  await expect.element(page.getByRole('button', { name: 'long 仅普通对话' })).toBeDisabled();
});

test('without the market the other skills are there, and Enter takes the first that matches', async () => {
  bridge.orvaneGetSkillCatalog = () => Promise.reject(new Error('Offline'));
  await draw();
  await expect.element(page.getByRole('status')).toHaveTextContent('部分技能未加载，请检查连接。');
  const field = page.getByRole('searchbox');
  // Of the three skills only `long` contains these letters, so it is the first match.
  await field.fill('lon');
  // An input method takes this one.
  const composed = new KeyboardEvent('keydown', { key: 'Enter', isComposing: true, bubbles: true });
  // An Enter with `isComposing` set confirms a word in the input method and must pick nothing; the
  // ordinary Enter after it does.
  field.element().dispatchEvent(composed);
  expect(picked).toEqual([]);
  await userEvent.keyboard('{Enter}');
  expect(picked.map(({ id }) => id)).toEqual(['项目:long']);
});

test('a skill that has left the market meanwhile says so', async () => {
  // The list still offers the skill, but the request by id comes back empty, so the click ends in
  // a message and no selection.
  bridge.orvaneGetSkillCatalog = async (ids) => (ids ? [] : [weekly]);
  await draw();
  await page.getByRole('button', { name: /^周报/ }).click();
  await expect.element(page.getByRole('status')).toHaveTextContent('技能已变更，请重新加载');
  expect(picked).toEqual([]);
});
