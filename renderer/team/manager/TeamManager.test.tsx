/*
 * Drives the team manager in a real browser page, with the bridge stubbed and the roster read
 * straight from local storage. One test covers a change made by another window between two saves,
 * the other a save that storage refuses.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { TeamManager } from './TeamManager.tsx';

const scope = { account: 'lin', scope: '["lin",null]' };
const KEY = 'orvane:employee-workbench:v1:lin.directory';
/**
 * Parsed afresh on each call, so an assertion sees what was last written and not what the screen
 * holds.
 */
const stored = () => JSON.parse(localStorage.getItem(KEY) ?? 'null');
const button = (name: string) => page.getByRole('button', { name, exact: true });

beforeEach(() => {
  localStorage.clear();
  bridge.orvaneGetProfile = async () => ({ username: 'lin', balance: 0 });
  bridge.orvaneWorkbenchRequest = async () => ({
    result: { teams: [{ id: 't1', name: '示例科技', projects: [{ id: 'p1', name: '产品' }] }] },
  });
});

test('a hire keeps what another window has stored meanwhile', async () => {
  await renderScreen(<TeamManager scope={scope} onUse={() => {}} />);
  await button('解聘创意总监').click();
  // Nothing was stored before, so the manager started with the marketing team hired. Dismissing
  // one of its members marks that team as configured.
  expect(stored().configuredTeams).toEqual(['marketing']);

  const elsewhere = { ...stored(), projects: { 'marketing-video': 'p1' } };
  localStorage.setItem(KEY, JSON.stringify(elsewhere));
  // A browser sends this event to other windows, not to the one that wrote, so the test has to
  // dispatch it. Without it the next save would start from the old roster and drop the binding.
  window.dispatchEvent(new StorageEvent('storage', { key: KEY }));
  const project = page.getByRole('combobox', { name: '视频编导的企业项目' });
  await expect.element(project).toHaveTextContent('示例科技 / 产品');
  await button('聘用财务专员').click();
  expect(stored()).toEqual({
    hired: [...elsewhere.hired, 'finance-finance'],
    configuredTeams: ['marketing', 'finance'],
    projects: { 'marketing-video': 'p1' },
  });
});

test('a refused save leaves the roster as it is, and says so until one succeeds', async () => {
  bridge.orvaneWorkbenchRequest = async () => ({ error: '没有权限' });
  localStorage.setItem(KEY, '{"hired":["sales-director"],"projects":{"sales-director":"old"}}');
  const used: string[] = [];
  await renderScreen(<TeamManager scope={scope} teamId="sales" onUse={(id) => used.push(id)} />);
  await expect.element(page.getByRole('alert')).toHaveTextContent(/^企业项目加载失败/);
  // The spy goes in after rendering, so the first reading of the roster is not affected.
  const write = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('Full');
  });
  await button('聘用销售团队整组').click();
  await expect.element(page.getByText('成员设置未保存，请检查本机存储。')).toBeVisible();
  await expect.element(page.getByText('1 / 3 已聘用')).toBeVisible();
  write.mockRestore();

  await page.getByRole('combobox', { name: '销售总监的企业项目' }).click();
  await page.getByRole('option', { name: '仅岗位公共知识' }).click();
  await expect.element(page.getByText('成员设置未保存，请检查本机存储。')).not.toBeInTheDocument();
  // Removing a binding changes no hire, so `configuredTeams` stays empty.
  expect(stored()).toEqual({ hired: ['sales-director'], configuredTeams: [], projects: {} });
  await button('与销售总监开始对话').click();
  expect(used).toEqual(['sales']);
});
