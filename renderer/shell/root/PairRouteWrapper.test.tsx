/*
 * Tests how the chat route turns a message in the router state, or a recipe of the window, into a
 * session. Session creation is mocked, while the router, the list of active sessions and the home
 * draft are real, so the tests read the address, the draft receipts, the toasts and that list.
 * openWindow mounts the route with the settings one step behind it in the history, which lets a
 * test go back.
 */
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { createMemoryRouter, RouterProvider } from 'react-router';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { RecipeDeclinedError } from '../../agent/connection/agentErrors.ts';
import type { InitialMessage } from '../../agent/appEvents.ts';
import { createSession } from '../../agent/session/sessionCreation.ts';
import { toSessionRecord } from '../../agent/session/sessions.ts';
import { keptDraft } from '../../composer/input/drafts.ts';
import { activeSessions, followActiveSessions } from '../navigation/activeSessions.ts';
import { toastService } from '../toasts/toasts.ts';
import { PairRouteWrapper } from './PairRouteWrapper.tsx';

vi.mock('../../agent/session/sessionCreation.ts', () => ({ createSession: vi.fn() }));
vi.mock('../config/ConfigContext.tsx', () => ({
  useConfig: () => ({ getExtensions: async () => [] }),
}));

const session = toSessionRecord({ sessionId: 'new', cwd: '/project' });
const receipt = vi.fn();
const toast = vi.spyOn(toastService, 'error');
let initialMessage: InitialMessage;

beforeEach(() => {
  bridge.orvaneDraftReceipt = receipt;
  vi.mocked(createSession).mockResolvedValue(session);
  // Must be a new object for each test: the route remembers tried messages by identity for as long
  // as its module lives, and would skip one it has seen.
  initialMessage = { msg: 'Hello', images: [] };
  keptDraft('home').set('');
  activeSessions.set([]);
  sessionStorage.clear();
});
// This drops mocked results as well as recorded calls, which is why createSession is given its
// result again before each test.
afterEach(() => vi.resetAllMocks());

/** A window that was on the settings before it came to the chat route. */
async function openWindow(config: Record<string, string>, state?: object) {
  const values: Record<string, string> = { NIMBREL_WORKING_DIR: '/project', ...config };
  Object.assign(window.appConfig, { get: (key: string) => values[key] });
  // Has to listen before the route renders, because the route announces its session by an event
  // and the list is filled from that.
  onTestFinished(followActiveSessions());
  // A memory router starts at its last entry, here /pair. The catch-all route draws nothing, so
  // leaving /pair unmounts the wrapper.
  const router = createMemoryRouter(
    [
      { path: '/pair', element: <PairRouteWrapper /> },
      { path: '*', element: null },
    ],
    { initialEntries: ['/settings', { pathname: '/pair', state }] },
  );
  await renderScreen(<RouterProvider router={router} />);
  const address = () => router.state.location.pathname + router.state.location.search;
  return { router, address };
}

test('a message becomes one session, and a step back does not send it again', async () => {
  const { router, address } = await openWindow({}, { initialMessage, draftId: 'draft' });
  // The receipt is sent after the navigation, so once it is there the address and the list can be
  // checked without polling.
  await expect.poll(() => receipt.mock.calls).toEqual([['draft', true]]);
  expect(address()).toBe('/pair?resumeSessionId=new');
  expect(activeSessions.get()).toMatchObject([{ sessionId: 'new', initialMessage }]);
  // The route replaced its own entry, so one step back reaches the settings and not an entry that
  // still holds the message.
  await router.navigate(-1);
  expect(address()).toBe('/settings');
  expect(createSession).toHaveBeenCalledTimes(1);
});

test('a session that cannot be created says why and gives the message back', async () => {
  // Keeps the expected failure, which the route also logs, out of the test output.
  vi.spyOn(console, 'error').mockReturnValue();
  vi.mocked(createSession).mockRejectedValue(new Error('No such folder'));
  const { address } = await openWindow({}, { initialMessage, draftId: 'draft' });
  await expect.poll(address).toBe('/');
  expect({
    receipts: receipt.mock.calls,
    toasts: toast.mock.calls,
    draft: keptDraft('home').get(),
    chats: activeSessions.get(),
  }).toEqual({
    receipts: [['draft', false]],
    toasts: [[{ title: "Couldn't start chat", msg: 'No such folder' }]],
    draft: 'Hello',
    chats: [],
  });
  expect(createSession).toHaveBeenCalledTimes(1);
});

test('a declined recipe leaves nothing behind: a later message starts a plain chat', async () => {
  // Only the first call is rejected; the second falls back to the session set up before each test.
  vi.mocked(createSession).mockRejectedValueOnce(new RecipeDeclinedError());
  const { router, address } = await openWindow({ recipeDeeplink: 'link' });
  await expect.poll(address).toBe('/');
  await router.navigate(-1);
  expect(address()).toBe('/settings');

  await router.navigate('/pair', { state: { initialMessage } });
  await expect.poll(address).toBe('/pair?resumeSessionId=new');
  // The window's config still holds the link at the second creation, so the undefined shows that
  // the recipe is not taken twice.
  const recipes = vi.mocked(createSession).mock.calls.map(([, options]) => options?.recipeDeeplink);
  expect(recipes).toEqual(['link', undefined]);
  expect(toast).not.toHaveBeenCalled();
});
