/*
 * Drives the task centre in a real browser through the buttons that open it. The bridge methods
 * are replaced by stubs, and tasks are placed straight into local storage before rendering. The
 * tests cover failed loading with retries, a handover that finishes late, and the questions asked
 * before unsaved input is dropped. Several of them depend on the exact order of clicks, since each
 * click consumes the next stubbed answer or sets up the next state.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { appEvents, sendAppEvent } from '../../agent/appEvents.ts';
import { MessageBoxHost } from '../../shell/dialogs/MessageBoxHost.tsx';
import { TaskCenterButtons } from './TaskCenterButtons.tsx';

vi.mock('../../shell/config/ConfigContext.tsx', () => ({
  useConfig: () => ({ extensionsList: [] }),
}));

const profile = { username: 'lin', storageId: 'u1', balance: 0 };
const button = (name: string) => page.getByRole('button', { name });
const board = page.getByRole('region', { name: '运营工具' });

// Runs before each test, so a test that needs another profile or migration result overrides these
// afterwards.
beforeEach(() => {
  localStorage.clear();
  bridge.orvaneGetProfile = async () => profile;
  bridge.orvaneMigrateWorkbench = async () => {};
});

// Three attempts take three paths. The first finds no profile, the second finds one but its
// migration rejects, and the third succeeds on both. The second message can appear only if the
// first attempt stopped before the migration, as the single rejection would otherwise be used up.
test('the drawer says why it cannot open, and tries again', async () => {
  bridge.orvaneGetProfile = vi.fn().mockResolvedValueOnce(null).mockResolvedValue(profile);
  bridge.orvaneMigrateWorkbench = vi.fn().mockRejectedValueOnce(new Error()).mockResolvedValue({});
  await renderScreen(<TaskCenterButtons />);
  await expect.element(button('全部历史任务')).not.toBeInTheDocument();
  await button('内容审核').click();
  await expect.element(page.getByText('请先登录 Orvane。')).toBeVisible();
  await button('重试').click();
  await expect.element(page.getByText('暂时无法读取本机任务，原有记录已保留。')).toBeVisible();
  await button('重试').click();
  await expect.element(board).toBeVisible();
  sendAppEvent(appEvents.BILLING_CHANGED);
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

/**
 * `storeTask` stores one task, so the list item locator has a single match to click.
 */
const pressTask = () => board.getByRole('listitem').getByRole('button').click();

/**
 * The key ends in the `storageId` of the stubbed profile, and the status `review` makes the task
 * appear on the review page. It must run before rendering.
 */
function storeTask(): void {
  const task = { id: 'a', title: '周报', brief: '', role: 'wechat', status: 'review', draft: '' };
  const stored = JSON.stringify([{ ...task, review: '', scheduled: '' }]);
  localStorage.setItem('orvane:employee-workbench:v1:u1', stored);
}

test('a task that a new chat takes late does not close the drawer opened since', async () => {
  storeTask();
  // Held open by the test, so the handover stays pending until `resolve` is called.
  const taken = Promise.withResolvers<void>();
  const draft = vi.fn(() => taken.promise);
  bridge.orvaneWorkbenchDraft = draft;
  await renderScreen(<TaskCenterButtons />);
  await button('内容审核').click();
  await pressTask();
  await button('交给聊天助手').click();
  await expect.element(button('交给聊天助手')).toBeDisabled();
  expect(draft).toHaveBeenCalledWith('lin', expect.stringContaining('"标题": "周报"'), true);
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  await button('运营复盘').click();
  await expect.element(board).toBeVisible();
  // The first drawer has been closed and a second one opened, so this completion belongs to a
  // drawer that is gone.
  taken.resolve();
  // The drawer is visible already, so an assertion made at once would pass before a late close
  // could take effect. The pause gives it time to happen.
  await new Promise((resolve) => setTimeout(resolve, 50));
  await expect.element(board).toBeVisible();
});

test.each([
  ['Escape', () => userEvent.keyboard('{Escape}')],
  ['another task', pressTask],
])('what was typed for a new task goes only when the user says so: %s', async (_way, leave) => {
  storeTask();
  bridge.reportUnsavedEdits = () => undefined;
  await renderScreen(
    <>
      <TaskCenterButtons history />
      <MessageBoxHost />
    </>,
  );
  await button('全部历史任务').click();
  await button('新建任务').click();
  const title = page.getByRole('textbox', { name: '任务标题' });
  await title.fill('上新');
  // Pressing the button again while the form is open must leave the typed title alone, which the
  // value check below relies on.
  await button('新建任务').click();
  await leave();
  await button('继续编辑').click();
  await expect.element(title).toHaveValue('上新');
  // The question was declined the first time, so leaving again must raise it anew.
  await leave();
  await button('放弃修改').click();
  await expect.element(button('创建任务')).not.toBeInTheDocument();
});

test('another page asks once before typed credentials and attached files go', async () => {
  bridge.reportUnsavedEdits = () => undefined;
  bridge.orvaneWorkbenchRequest = async () => ({ result: { configured: false } });
  await renderScreen(
    <>
      <TaskCenterButtons />
      <MessageBoxHost />
    </>,
  );
  // Scoped to the board, because the buttons that open the drawer carry the same captions.
  const showReport = () => board.getByRole('button', { name: '运营复盘' }).click();
  const showDesk = () => board.getByRole('button', { name: '发布中心' }).click();
  await button('发布中心').click();
  // Going away and back with nothing entered raises no question. If one appeared, the next click
  // would be blocked.
  await showReport();
  await showDesk();
  const file = new File(['图'], '封面.png', { type: 'image/png' });
  await userEvent.upload(page.getByLabelText('添加封面、配图').first(), file);
  await showReport();
  await button('继续编辑').click();
  await expect.element(page.getByTitle('封面.png')).toBeVisible();
  // With the file still attached, typed credentials add a second unsaved item. One answer has to
  // cover both.
  await button('微信公众号').click();
  const field = page.getByRole('textbox', { name: 'AppID' });
  await field.fill('wx1');
  await showReport();
  await button('放弃修改').click();
  await showDesk();
  await expect.element(page.getByRole('region', { name: '小红书交付稿' })).toBeVisible();
});
