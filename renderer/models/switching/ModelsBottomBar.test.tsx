/*
 * Renders the model bar and follows a model change from the click to the agent and the stored
 * recent models. The bridge is replaced by a small in-memory store, and chosen agent functions get
 * fixed answers before each test. The bar itself, its menu and the replacement of retired models
 * run as real code.
 */
import type { ComponentProps } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import type { RecentModel } from '../../../shared/settings.ts';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { noteProviderName } from '../../agent/providers/providerNames.ts';
import * as agent from '../../agent/providers/providers.ts';
import * as models from '../modelAndProvider.ts';
import { ModelsBottomBar } from './ModelsBottomBar.tsx';

// With spy the modules keep their real code and merely record calls; just the functions given an
// answer below are replaced.
vi.mock(import('../../agent/providers/providers.ts'), { spy: true });
vi.mock(import('../modelAndProvider.ts'), { spy: true });

/**
 * Stands in for the stored setting. The bridge's setter assigns it anew, so the tests read from it
 * what was remembered.
 */
let recentModels: RecentModel[];
const changeModel = vi.mocked(models.changeModel);
const onModelChanged = vi.fn<ComponentProps<typeof ModelsBottomBar>['onModelChanged']>();

beforeEach(() => {
  recentModels = [{ provider: 'q', model: 'm2' }];
  Object.assign(bridge, {
    getSetting: async () => recentModels,
    setSetting: async (_key: string, value: RecentModel[]) => {
      recentModels = value;
    },
  });
  // Resetting drops the calls and answers of the test before; a change then succeeds unless a test
  // says otherwise.
  changeModel.mockReset().mockResolvedValue(true);
  onModelChanged.mockReset();
  // When the details fail, the bar shows the provider's id as its name, which is why the button
  // below reads 'p/m1'.
  vi.mocked(agent.acpGetProviderDetails).mockRejectedValue(new Error('Unknown provider'));
  vi.mocked(agent.acpReadThinkingEffort).mockResolvedValue(null);
  vi.mocked(agent.acpListProviderModels).mockResolvedValue([
    { id: 'm2', name: 'm2', reasoning: true, recommended: false },
  ]);
});

/**
 * A loaded session with p/m1. The changes are spread last, so a test states just what differs.
 */
const bar = (change: Partial<ComponentProps<typeof ModelsBottomBar>>) => (
  <ModelsBottomBar
    sessionId="s1"
    routingPaused={false}
    setView={() => undefined}
    sessionModel="m1"
    sessionProvider="p"
    latestInference={{ provider: 'p', requestedModel: 'm1', resolvedModel: 'm1-large' }}
    onModelChanged={onModelChanged}
    sessionLoaded
    {...change}
  />
);

// Starting from q/m2 alone, a successful change puts p/m1, the model left behind, in front. A
// refused one leaves the list alone.
test.each([
  [
    true,
    [
      { provider: 'p', model: 'm1' },
      { provider: 'q', model: 'm2' },
    ],
  ],
  [false, [{ provider: 'q', model: 'm2' }]],
])(
  'a recent model is taken again; the one before is remembered if that works: %s',
  async (works, remembered) => {
    changeModel.mockResolvedValue(works);
    const screen = await renderScreen(bar({}));
    await screen.getByRole('button', { name: 'p/m1' }).click();
    await expect.element(screen.getByText('m1-large')).toBeVisible();
    await screen.getByRole('menuitem', { name: 'm2 — q' }).click();
    await expect.poll(() => changeModel).toHaveBeenCalledOnce();
    // A model that thinks gets an effort even when none was ever chosen.
    expect(changeModel.mock.calls[0]?.slice(0, 2)).toMatchObject([
      's1',
      { name: 'm2', provider: 'q', request_params: { thinking_effort: 'off' } },
    ]);
    await expect.poll(() => recentModels).toEqual(remembered);
    expect(onModelChanged.mock.calls).toEqual(works ? [[{ provider: 'q', model: 'm2' }]] : []);
  },
);

test('a session whose cloud model is gone goes on with one that the account has', async () => {
  bridge.orvaneGetModelHealth = async () => ({});
  bridge.orvaneGetChatModels = async () => ['claude-sonnet-5', 'gpt-7.1-astra', 'gpt-7.2-sol'];
  const cloud = { sessionModel: 'gpt-6-astra', sessionProvider: 'custom_orvane_cloud_1' };
  // Neither a disabled bar nor a session that is still loading may start the replacement; it
  // begins with the last rerender.
  const screen = await renderScreen(bar({ ...cloud, disabled: true }));
  await screen.rerender(bar({ ...cloud, sessionLoaded: false }));
  await expect.element(screen.getByText('Loading model...')).toBeVisible();
  expect(changeModel).not.toHaveBeenCalled();
  await screen.rerender(bar(cloud));
  const model = 'gpt-7.2-sol';
  await expect
    .poll(() => onModelChanged)
    .toHaveBeenCalledWith({ model, provider: 'custom_orvane_cloud_1' });
  // A replacement is not the user's choice, so the retired model is not added to the recent ones.
  expect(recentModels).toHaveLength(1);
});

test('a replacement that the agent refuses is not tried over and over', async () => {
  // An attempt starts by asking for this list, so the number of calls tells how many attempts were
  // made.
  const listModels = vi.fn<() => Promise<string[]>>(async () => ['gpt-7.2-sol']);
  Object.assign(bridge, {
    orvaneGetChatModels: listModels,
    orvaneGetModelHealth: async () => ({}),
  });
  changeModel.mockResolvedValue(false);
  const cloud = { sessionModel: 'gpt-6-astra', sessionProvider: 'custom_orvane_cloud' };
  const screen = await renderScreen(bar(cloud));
  await expect.poll(() => changeModel).toHaveBeenCalledOnce();
  // The composer does so while a switch is on its way.
  await screen.rerender(bar({ ...cloud, disabled: true }));
  await screen.rerender(bar(cloud));
  // Disabling and enabling the bar runs the effect again, but the same session, provider and model
  // were already tried.
  expect(listModels).toHaveBeenCalledOnce();
});

test('the user’s providers go by their names, and one named like the cloud keeps its own menu', async () => {
  const names = { custom_provider: '公司模型网关', custom_orvane_lab: 'Orvane Lab' };
  // Object.keys keeps the order of the literal, so id is 'custom_provider' and own is
  // 'custom_orvane_lab'. The cast is needed because its type is a plain string array.
  const [id, own] = Object.keys(names) as [string, string];
  for (const [provider, name] of Object.entries(names)) noteProviderName(provider, name);
  vi.mocked(agent.acpGetProviderDetails).mockResolvedValue({
    metadata: { display_name: names.custom_orvane_lab, default_model: '', known_models: [] },
  } as never);
  recentModels = [{ provider: id, model: 'm2' }];
  // The id begins like those of the cloud but must lead to the general menu, which alone lists
  // recent models.
  const screen = await renderScreen(bar({ sessionProvider: own }));
  await screen.getByRole('button', { name: 'Orvane Lab/m1' }).click();
  await expect.element(screen.getByRole('menuitem', { name: 'm2 — 公司模型网关' })).toBeVisible();
});
