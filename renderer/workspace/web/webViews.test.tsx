/*
 * Browser tests of the embedded web views: the cloud document page and tab, the address bar of the
 * preview browser, and the hook that browses what tools open. Before each test the bridge gets a
 * fake core: `cloudDoc` records the requests, and `tell` plays the core's part by handing page
 * news to the subscribed listeners. What the core was asked is read back through `asked`, often in
 * a poll, because rendering and effects come first.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderHook } from 'vitest-browser-react';
import type { CloudDocRequest, CloudDocState } from '../../../shared/embeddedViews.ts';
import { assistant, call, result, user } from '../../../tests/messages.ts';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { accountState } from '../../account/panel/accountState.ts';
import { appEvents, listenAppEvent } from '../../agent/appEvents.ts';
import type { Message } from '../../agent/message.ts';
import { Popover, PopoverContent, PopoverTrigger } from '../../shell/ui/Popover.tsx';
import { CloudDocTab } from '../tabs/CloudDocTab.tsx';
import { CloudDocPage } from './CloudDocPage.tsx';
import { PreviewBrowser } from './PreviewBrowser.tsx';
import { useAutoBrowsePreview } from './useAutoBrowsePreview.ts';

/**
 * Shared by the tests; a listener leaves only when its subscriber calls the function that
 * `onCloudDoc` returned.
 */
const listeners = new Set<(state: CloudDocState) => void>();
const cloudDoc = vi.fn<(request: CloudDocRequest) => Promise<unknown>>();
beforeEach(() => {
  // The reset also drops recorded calls and one-time answers, so that no test sees those of the
  // one before.
  bridge.cloudDoc = cloudDoc.mockReset().mockResolvedValue(undefined);
  bridge.onCloudDoc = (listener) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
});

/**
 * The mock records a list of arguments for each call; flattening gives the requests themselves,
 * oldest first.
 */
const asked = (action: string) => cloudDoc.mock.calls.flat().filter((one) => one.action === action);
/**
 * Returns a poll, so the matcher that follows is tried again until the latest reported bounds
 * satisfy it.
 */
const lastBounds = () => expect.poll(() => asked('bounds').at(-1)?.bounds);
const button = (name: string) => page.getByRole('button', { name, exact: true });

function tell(news: Partial<CloudDocState>): void {
  const idle = { host: 'docs.qq.com', loading: false, back: false, forward: false, error: false };
  // Speaks for the newest opened view unless `news` names another id, since `news` is spread last.
  // An open request must have been recorded before.
  for (const listener of listeners) listener({ id: asked('open').at(-1)!.id, ...idle, ...news });
}

const showLibraryPage = (back = () => {}) =>
  renderScreen(
    <div className="flex h-96 flex-col">
      <Popover>
        <PopoverTrigger>更多</PopoverTrigger>
        <PopoverContent className="h-48">内容</PopoverContent>
      </Popover>
      <CloudDocPage provider="tencent" username="lin" back={back} />
    </div>,
  );

test('a popup hides the view, which then comes back to its place', async () => {
  await showLibraryPage();
  await lastBounds().toBeTruthy();
  const { bounds } = asked('bounds').at(-1)!;
  await button('更多').click();
  await lastBounds().toBeNull();
  await userEvent.keyboard('{Escape}');
  await lastBounds().toEqual(bounds);
  // The whole list is compared, so a repeated report of unchanged bounds would fail here too.
  expect(asked('bounds').map((one) => one.bounds)).toEqual([bounds, null, bounds]);
});

test('a document opens for whoever is signed in, also when the cloud cannot say who that is', async () => {
  accountState.set({ ...accountState.get(), profile: { username: 'lin', balance: 0 } });
  // With the profile request failing, the name can come only from the account state set above.
  bridge.orvaneGetProfile = () => Promise.reject(new Error('offline'));
  const doc = { key: 'a', provider: 'tencent', url: 'https://docs.qq.com/doc/a' } as const;
  await renderScreen(<CloudDocTab doc={doc} close={() => {}} />);
  await expect.poll(() => asked('open')).toMatchObject([{ username: 'lin' }]);
});

test('a retry opens a new view, and the former one has no say any more', async () => {
  // Only the first request, the opening, is refused; the one that the retry sends succeeds.
  cloudDoc.mockRejectedValueOnce(new Error('offline'));
  await showLibraryPage();
  await expect.element(page.getByRole('alert')).toHaveTextContent('连接失败');
  await button('重试').click();
  const [first, second] = asked('open');
  // Closing news for the former id must not reach the new session state, so the reload button
  // stays usable.
  tell({ id: first!.id, closed: true });
  await expect.element(button('刷新网页')).toBeEnabled();
  expect(second!.id).not.toBe(first!.id);
  // The same news without an id goes to the second view, and this time it counts.
  tell({ closed: true });
  await expect.element(page.getByRole('alert')).toHaveTextContent('当前页面已关闭');
});

test('a quote must be short enough, and is kept when the chat does not take it', async () => {
  bridge.orvaneWorkbenchDraft = () => Promise.reject(new Error('busy'));
  await showLibraryPage();
  // 30,001 characters are too many for a quote, so the button is disabled until a short text is
  // filled in.
  tell({ selection: '字'.repeat(30_001) });
  await expect.element(button('填入草稿')).toBeDisabled();
  await page.getByLabelText('引用内容').fill('毛利率');
  await button('填入草稿').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('无法创建草稿');
  await expect.element(page.getByLabelText('引用内容')).toHaveValue('毛利率');
});

test('the agent is asked to read a document only once the connector can', async () => {
  const draft = vi.fn().mockResolvedValue(undefined);
  const opened = vi.fn();
  const stop = listenAppEvent(appEvents.OPEN_CONNECTOR, opened);
  // Looked up by operation at the time of each request, so changing an entry below affects the
  // next click. At first the connector is connected but paused, which is enough to send the user
  // to its setup.
  const answers: Record<string, unknown> = {
    officeStatus: { 'tencent-docs': { state: 'connected' } },
    connectorPreferences: { paused: ['tencent-docs'] },
  };
  bridge.orvaneWorkbenchDraft = draft;
  bridge.orvaneWorkbenchRequest = async (_area, operation) => ({ result: answers[operation] });
  await showLibraryPage();
  await expect.element(button('刷新网页')).toBeEnabled();
  const documentUrl = 'https://docs.qq.com/doc/Week38';
  tell({ documentUrl });
  await button('让 Agent 读取').click();
  await expect.poll(() => opened).toHaveBeenCalledOnce();
  expect(draft).not.toHaveBeenCalled();

  answers['connectorPreferences'] = { paused: [] };
  await button('让 Agent 读取').click();
  await expect.poll(() => draft).toHaveBeenCalledWith('lin', expect.stringContaining(documentUrl));

  // The text of the error itself is shown here, not the general one.
  draft.mockRejectedValueOnce(new Error('对话窗口尚未就绪'));
  await button('让 Agent 读取').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('对话窗口尚未就绪');
  stop();
});

test('the page is left only when the sign-in was wiped', async () => {
  const back = vi.fn();
  await showLibraryPage(back);
  await button('清除本机登录').click();
  // The core closes the view and then fails to wipe. The closing news clears `view`, so the second
  // confirmation throws within the session and never reaches the core: one request, two failures
  // shown, and `back` not called.
  cloudDoc.mockImplementation(async ({ action }) => {
    if (action !== 'disconnect') return;
    tell({ closed: true });
    throw new Error('locked');
  });
  // The second time the core knows no view, and would answer as if it had worked.
  for (const _ of [1, 2]) {
    await button('确认清除').click();
    await expect.element(page.getByText('未能确认清除成功')).toBeVisible();
  }
  expect([back.mock.calls.length, asked('disconnect').length]).toEqual([0, 1]);

  // The retry opens a new view, which gives the wiping an id to name again.
  cloudDoc.mockResolvedValue(undefined);
  await button('取消').click();
  await button('重试').click();
  await button('清除本机登录').click();
  await button('确认清除').click();
  await expect.poll(() => back).toHaveBeenCalledOnce();
});

test('the address bar waits for an input method, and completes an address', async () => {
  const previewBrowser = vi.fn().mockResolvedValue(undefined);
  Object.assign(bridge, { previewBrowser, onPreviewBrowser: () => () => {} });
  await renderScreen(<PreviewBrowser target={{ url: '' }} visible />);
  await userEvent.keyboard('example');
  // An Enter pressed while an input method is composing confirms its text and must not load the
  // address. It is sent to the focused element, as the typing before it was.
  const composed = { key: 'Enter', isComposing: true, bubbles: true };
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', composed));
  expect(previewBrowser).not.toHaveBeenCalled();
  await userEvent.keyboard('{Enter}');
  expect(previewBrowser).toHaveBeenCalledWith({ action: 'load', url: 'https://example/' });
});

test('only what a running turn opens is browsed, and once', async () => {
  // A tool call and its result. Where `confirmed` differs from `id`, the result names another
  // address than the call asked for, and nothing is browsed.
  const opened = (id: string, confirmed = id) => [
    assistant(call(id, 'office_open_link', { url: `https://${id}/` })),
    user(result(id, JSON.stringify({ orvanePreviewUrl: `https://${confirmed}/` }))),
  ];
  const browse = vi.fn();
  // What is there at the first pass is only marked as handled, though the hook starts with
  // `running` taken as true.
  let messages: Message[] = [user('打开'), ...opened('before')];
  const { rerender } = await renderHook((running?: boolean) =>
    useAutoBrowsePreview(messages, running ?? true, browse),
  );
  // Traced by step: `first` is browsed and `denied` is not, as its addresses differ; `last` comes
  // with the end of the run and still counts, because the pass before was running; `loaded` comes
  // when neither pass runs; the final step runs again, but `loaded` is already handled.
  for (const [added, running] of [
    [[...opened('first'), ...opened('denied', 'other')], true],
    [opened('last'), false],
    [opened('loaded'), false],
    [[], true],
  ] as const) {
    // A new array each time, even when nothing is added, so the effect runs again.
    messages = [...messages, ...added];
    await rerender(running);
  }
  expect(browse.mock.calls.flat()).toEqual(['https://first/', 'https://last/']);
});
