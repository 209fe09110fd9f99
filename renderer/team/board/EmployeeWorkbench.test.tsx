import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderScreen } from '../../../tests/screen.tsx';
import { EmployeeWorkbench } from './EmployeeWorkbench.tsx';

const key = 'orvane:employee-workbench:v1:lin';
const fields = { brief: '写给上班族', role: 'wechat', status: 'draft', draft: '初稿', review: '' };
const task = (id: string, title: string) => ({ id, title, ...fields, scheduled: '' });

const button = (name: string | RegExp) => page.getByRole('button', { name });
const titleField = () => page.getByRole('textbox', { name: '任务标题' });
const readTitles = () =>
  (JSON.parse(localStorage.getItem(key)!) as { title: string }[]).map(({ title }) => title);

/** Writes as another window does, which this one learns of only with the event. */
function storeElsewhere(tasks: object[] | string): () => void {
  const newValue = typeof tasks === 'string' ? tasks : JSON.stringify(tasks);
  localStorage.setItem(key, newValue);
  return () => window.dispatchEvent(new StorageEvent('storage', { key, newValue }));
}

async function openBoard(tasks: object[] | string, onStart = async (_text: string) => {}) {
  storeElsewhere(tasks);
  return renderScreen(
    <EmployeeWorkbench taskPanel="manage" accountId="lin" onStart={onStart} publishing={null} />,
  );
}

afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

test('a refused write is told, changes nothing and keeps what was typed for a new task', async () => {
  await openBoard([task('a', '周报')]);
  await button(/^周报/).click();
  const refuse = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  await userEvent.type(titleField(), '!');
  await expect.element(page.getByRole('alert')).toHaveTextContent('未能保存本次修改。');
  await expect.element(titleField()).toHaveValue('周报');

  await button('新建任务').click();
  await titleField().fill('上新');
  await page.getByRole('textbox', { name: '任务要求' }).fill('三套搭配');
  await button('创建任务').click();
  await expect.element(titleField()).toHaveValue('上新');

  refuse.mockRestore();
  await button('创建任务').click();
  await expect.element(button('交给聊天助手')).toBeVisible();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  expect(readTitles()).toEqual(['上新', '周报']);
});

test('changes of two windows are both kept; a task deleted in the other closes here', async () => {
  await openBoard([task('a', '周报')]);
  await button(/^周报/).click();
  // The event of the other window has not come yet.
  const tell = storeElsewhere([task('b', '上新'), task('a', '周报')]);
  await titleField().fill('月报');
  await expect.element(button(/^上新/)).toBeVisible();
  expect(readTitles()).toEqual(['上新', '月报']);
  tell();

  const tellDeletion = storeElsewhere([task('b', '上新')]);
  await userEvent.type(titleField(), '!');
  await expect.element(page.getByRole('alert')).toHaveTextContent('未能保存本次修改。');
  tellDeletion();
  await expect.element(page.getByText('请选择一个任务查看详情。')).toBeVisible();
  expect(readTitles()).toEqual(['上新']);
});

test('what was typed last is stored when the board closes', async () => {
  const { unmount } = await openBoard([task('a', '周报')]);
  await button(/^周报/).click();
  await titleField().fill('月报');
  await unmount();
  expect(readTitles()).toEqual(['月报']);
});

test('a list that cannot be read is told and never overwritten', async () => {
  await openBoard('[{"id":1}]');
  await expect.element(page.getByRole('alert')).toHaveTextContent('无法读取本地任务。');
  await expect.element(button('新建任务')).toBeDisabled();
  await button('执行分工').click();
  await button('分配任务：公众号编辑').click();
  await expect.element(titleField()).not.toBeInTheDocument();
  expect(localStorage.getItem(key)).toBe('[{"id":1}]');
  storeElsewhere([task('a', '周报')])();
  await button('任务管理').click();
  await expect.element(button(/^周报/)).toBeVisible();
});

test('a task that no chat takes, or that is too long for one, stays open with the reason', async () => {
  const start = vi.fn().mockRejectedValue(new Error());
  await openBoard([{ ...task('a', '周报'), brief: '字'.repeat(32_000) }, task('b', '上新')], start);
  await button(/^周报/).click();
  await button('交给聊天助手').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('完整任务超过 32000 字符');
  expect(start).not.toHaveBeenCalled();
  await button(/^上新/).click();
  await button('交给聊天助手').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('未能打开聊天助手，请重试。');
  await expect.element(button('交给聊天助手')).toBeEnabled();
});
