/*
 * Drives the library route in a real browser against a faked bridge. A fresh screen for the
 * account lin is set up before each test; the tests then change what the bridge answers and either
 * refresh the account or reload the list to bring the change in. The answers object and the
 * cloudDoc mock are shared by the tests, so the setup puts back the list answer and the mock
 * before it renders.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { MemoryRouter } from 'react-router';
import type { AccountProfile } from '../../../shared/account.ts';
import type { CloudDocRequest } from '../../../shared/embeddedViews.ts';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { refreshAccount } from '../../account/panel/accountState.ts';
import { LibraryRoute } from './LibraryRoute.tsx';

const lin: AccountProfile = { username: 'lin', balance: 0 };
const snapshot = {
  files: [{ id: 'f1', name: '报价.xlsx', size: 1, createdAt: 1 }],
  folders: [],
  maxFileBytes: 10,
  usedBytes: 0,
  quotaBytes: 100,
  onlineOffice: true,
  teamLibraries: false,
};
/**
 * Results by operation name, read at the time of each request. An operation without an entry
 * answers with an undefined result.
 */
const answers: Record<string, unknown> = {};
const cloudDoc = vi.fn<(request: CloudDocRequest) => Promise<unknown>>();

// The order matters: the bridge must be complete before refreshAccount reads the profile, and the
// profile must be there before the render, or the screen would start from the account the previous
// test left behind.
beforeEach(async () => {
  localStorage.clear();
  bridge.orvaneGetProfile = async () => lin;
  bridge.orvaneGetRewards = async () => null;
  bridge.orvaneProfile = async () => ({ error: '离线' });
  bridge.orvaneWorkbenchRequest = async (_area, operation) => ({
    result: await answers[operation],
  });
  bridge.reportUnsavedEdits = () => undefined;
  bridge.onCloudDoc = () => () => undefined;
  // The reset drops the calls of earlier tests, which the check that nothing was opened depends
  // on.
  bridge.cloudDoc = cloudDoc.mockReset().mockResolvedValue(undefined);
  answers['list'] = snapshot;
  await refreshAccount();
  await renderScreen(
    <MemoryRouter>
      <div className="h-[640px]">
        <LibraryRoute />
      </div>
    </MemoryRouter>,
  );
});

/**
 * The exact match keeps '报价.xlsx' from also finding an action such as '下载 报价.xlsx'.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const dialog = () => page.getByRole('dialog');

/**
 * Leaves the dialog open with unsaved text in it.
 */
async function typeNewDocument(content: string): Promise<void> {
  await button('新建').click();
  await page.getByRole('menuitem', { name: 'Markdown 文档' }).click();
  await page.getByLabelText('初始内容').fill(content);
}

test('only another account costs what was typed, not another payer or a lost profile', async () => {
  await typeNewDocument('会议记录');
  // Moves the payer from null to t1 while lin stays the account. The typed text counts as an edit,
  // so the route keeps its place.
  const billing = { teamId: 't1', name: '星河文具', blocked: false };
  bridge.orvaneGetProfile = async () => ({ ...lin, billing });
  await refreshAccount();
  await expect.element(page.getByLabelText('初始内容')).toHaveValue('会议记录');
  bridge.orvaneGetProfile = () => Promise.reject(new Error('offline'));
  await refreshAccount();
  await expect.element(page.getByLabelText('初始内容')).toHaveValue('会议记录');
  bridge.orvaneGetProfile = async () => ({ ...lin, username: 'wang' });
  await refreshAccount();
  await expect.element(dialog()).not.toBeInTheDocument();
  bridge.orvaneGetProfile = async () => null;
  await refreshAccount();
  await expect.element(page.getByText('请登录 Orvane 后打开资料库。')).toBeVisible();
});

test('a content that is too long stays as it is and cannot be saved', async () => {
  // This is 32,000 characters, which are accepted; one more makes 32,001, which are refused. The
  // tabs show that they do not count as invalid characters.
  const content = '1\t'.repeat(16_000);
  await typeNewDocument(`${content}1`);
  await expect.element(page.getByLabelText('初始内容')).toHaveValue(`${content}1`);
  await expect.element(dialog()).toHaveTextContent('初始内容过长或含有无效字符。');
  await expect.element(button('保存到云端')).toBeDisabled();
  await page.getByLabelText('初始内容').fill(content);
  await expect.element(button('保存到云端')).toBeEnabled();
});

test('a team that is open already is shown again after its knowledge', async () => {
  const team = { id: 't1', name: '星河文具', role: 'owner', projects: [] };
  answers['list'] = {
    ...snapshot,
    teamLibraries: true,
    canWrite: true,
    teamId: 't1',
    teams: [team],
  };
  // The first list was already fetched during setup, so the new answer shows only after a reload.
  await button('刷新资料').click();
  const openTeam = async () => {
    await button('团队资料').click();
    await dialog().getByRole('button', { name: '星河文具' }).click();
    await expect.element(page.getByRole('heading', { name: '团队资料 · 星河文具' })).toBeVisible();
  };
  await openTeam();
  await button('企业知识库').click();
  // Choosing t1 twice yields the same key in LibraryRoute, so the team has to come back without
  // relying on a new key.
  await openTeam();
});

test('a row that slides under the mouse has its buttons', async () => {
  answers['list'] = {
    ...snapshot,
    files: [...snapshot.files, { ...snapshot.files[0], id: 'f2', name: '合同.md' }],
  };
  await button('刷新资料').click();
  // Search is opened before the hover because a click on its button would take the mouse off the
  // row.
  await button('搜索资料').click();
  await page.getByRole('row').getByRole('button', { name: '报价.xlsx', exact: true }).hover();
  // Filtering removes the first file, so the second moves under a mouse that has not moved.
  await userEvent.keyboard('合同');
  await expect.element(button('下载 合同.md')).toBeVisible();
});

test('the menu for new documents leads to its other pages by keyboard', async () => {
  button('新建').element().focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('menuitem', { name: '通过灵感创建' })).toHaveFocus();
  // Six presses of the arrow, counted from the focused first entry.
  await userEvent.keyboard('{ArrowDown>6}{Enter}');
  await expect.element(page.getByRole('menuitem', { name: '返回新建菜单' })).toBeVisible();
  await userEvent.keyboard('{ArrowDown}{Enter}');
  await expect.element(dialog()).toHaveAccessibleName('新建 纯文本文档');
});

test.each([
  ['a wrong address', { url: 'https://example.com/' }, '在线编辑链接无效，请刷新后重试'],
  ['no answer', undefined, '云资料库暂时不可用'],
])('the online editor opens nothing for %s', async (_case, answer, failure) => {
  answers['openOffice'] = answer;
  // Looked up within a row because the sidebar has a shortcut button of the same name.
  await page.getByRole('row').getByRole('button', { name: '报价.xlsx', exact: true }).click();
  await expect.element(page.getByRole('alert')).toHaveTextContent(failure);
  await expect.element(button('重新打开')).toBeVisible();
  // Checked after the alert is shown; any earlier, it could pass before the answer had been
  // handled.
  expect(cloudDoc).not.toHaveBeenCalled();
});
