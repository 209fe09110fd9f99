/*
 * Runs the two market actions against fakes and compares what they did, in order. The fake
 * selection, chat place and store write short notes to the shared `did`, and a rejected call adds
 * its message there, so a single list shows both effects and refusals. Each case empties the list
 * first.
 */
import { bridge } from '../../../tests/window.ts';
import { expect, test, vi } from 'vitest';
import type { SkillCatalogEntry } from '../../../shared/cloudCatalogs.ts';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import type { PromptSkillEntry } from '../../composer/skills/catalogInstructions.ts';
import { showConfirmDialog } from '../../shell/dialogs/messageBox.ts';
import {
  choosePromptSkill,
  installMarketExtension,
  type MarketExtension,
} from './marketActions.ts';

const did: unknown[] = [];
vi.mock('../../shell/dialogs/messageBox.ts');
// Vitest hoists this call above `did`; that works because the inner function reads the array only
// when a selection is made.
vi.mock('../../team/sessionTeam.ts', () => ({
  setPendingSelection: (_scope: object, session: string | null, { title }: { title: string }) =>
    did.push(`${title} for ${session}`),
}));

const scope = { account: 'lin', scope: '["lin",null]' };
const listed: PromptSkillEntry = {
  id: 'outline',
  title: '提纲',
  description: '',
  category: '创作',
  revision: 2,
  kind: 'prompt',
  instructions: '',
  launch: { headline: '', placeholder: '', skills: [], categories: [] },
};

// Columns: case, session, revision the catalogue answers, whether the user leaves meanwhile,
// expected notes. `listed` has revision 2 and a `launch`, so without a session it goes straight to
// `openApp`; with one, the downloaded entry must still be revision 2, and an answer of 3 ends in
// the error.
test.each([
  ['a chat', 's1', 2, false, ['提纲 for s1', 'back']],
  ['the home screen', null, 2, false, ['app 提纲']],
  ['a chat that was left during the download', 's1', 2, true, []],
  ['a chat, after the skill has changed', 's1', 3, false, ['技能已更新，请刷新市场后重试。']],
])(
  'a skill with tasks of its own, taken from %s',
  async (_case, source, revision, leaves, done) => {
    did.length = 0;
    const visit = new AbortController();
    // Aborting inside the answer puts the departure between the two `aborted` checks of
    // `choosePromptSkill`, so the second one is what keeps the list empty.
    bridge.orvaneGetSkillCatalog = async () => {
      if (leaves) visit.abort();
      return [{ ...listed, revision, instructions: '拟提纲。' }];
    };
    const place = {
      sourceSession: source,
      returnToChat: () => void did.push('back'),
      openApp: ({ title }: { title: string }) => void did.push(`app ${title}`),
    };
    await choosePromptSkill(listed, scope, place, visit.signal).catch((error: Error) =>
      did.push(error.message),
    );
    expect(did).toEqual(done);
  },
);

const common = { description: '', category: '连接器' } as const;
const remote: MarketExtension = {
  ...common,
  id: 'maps',
  title: '地图',
  kind: 'remote',
  extension: 'orvane-remote-maps',
  endpoint: 'https://maps.example.com/mcp',
};
const desktop: SkillCatalogEntry & MarketExtension = {
  ...common,
  id: 'desktop',
  title: '桌面',
  kind: 'bundled',
  extension: 'orvane-desktop',
};
/**
 * Switched off and at an address other than the market's, so the notes tell whether the existing
 * entry was enabled or a new one added.
 */
const known = (name: string, configKey: string): ConfiguredExtension => ({
  type: 'streamable_http',
  name,
  uri: 'https://own.example.com',
  enabled: false,
  configKey,
});

test.each<[string, MarketExtension, ConfiguredExtension[], boolean, unknown[]]>([
  [
    'a new server is added once its address was confirmed',
    remote,
    [],
    true,
    ['add maps.example.com'],
  ],
  ['a new server is not added without that', remote, [], false, []],
  [
    'one that is configured keeps its address',
    remote,
    [known('orvane-remote-maps', 'maps-key')],
    true,
    ['enable maps-key'],
  ],
  [
    'one without its program is refused',
    desktop,
    [known('orvane-desktop', 'lost')],
    true,
    ['当前安装包不支持该技能'],
  ],
])('%s', async (_case, entry, extensionsList, confirms, done) => {
  did.length = 0;
  // Agrees only if the text names the host, so the first case also proves that the user is shown
  // where the server is.
  vi.mocked(showConfirmDialog).mockImplementation(
    async ({ message }) => confirms && message!.includes('maps.example.com'),
  );
  const store = {
    extensionsList,
    addExtension: async (_name: string, config: object) =>
      void did.push(`add ${'uri' in config && new URL(String(config.uri)).host}`),
    removeExtension: async () => undefined,
    setExtensionEnabled: async (key: string) => void did.push(`enable ${key}`),
  };
  await installMarketExtension(store, entry, ['lost']).catch((error: Error) =>
    did.push(error.message),
  );
  expect(did).toEqual(done);
});
