import { expect, test } from 'vitest';
import { renderScreen } from '../../../tests/screen.tsx';
import type { WorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { EnterpriseKnowledge } from './EnterpriseKnowledge.tsx';

const project = { id: 'p', name: '年度资料', documents: [] };
const team = {
  id: 't',
  name: '门店',
  role: 'owner',
  projects: [project],
  members: [],
  history: [],
};

const channel: WorkbenchRequester = async (operation) =>
  operation === 'wecomStatus' ? { configured: true, account: 'ww1', name: '企业微信' } : {};

test('documents in WeCom wait for no list of enterprises, and a late one takes nothing typed', async () => {
  const list = Promise.withResolvers<unknown>();
  const screen = await renderScreen(
    <EnterpriseKnowledge
      documentsOnly
      accountId="a"
      request={() => list.promise}
      channelRequest={channel}
    />,
  );
  const field = screen.getByRole('textbox', { name: /UserID/ });
  await field.fill('lin');
  list.resolve({ teams: [team] });
  await expect.element(screen.getByText('年度资料')).toBeVisible();
  await expect.element(field).toHaveValue('lin');
});

test('without the list there are still the documents in WeCom and the reports', async () => {
  const request = () => Promise.reject(new Error('连接失败'));
  const props = { accountId: 'a', request, channelRequest: channel };
  const documents = await renderScreen(<EnterpriseKnowledge documentsOnly {...props} />);
  await expect.element(documents.getByRole('button', { name: '重新读取' })).toBeVisible();
  await expect.element(documents.getByRole('region', { name: '企业微信文档' })).toBeVisible();
  await documents.unmount();
  const library = await renderScreen(
    <EnterpriseKnowledge {...props} onStartReport={async () => undefined} />,
  );
  await library.getByRole('button', { name: '导入脱敏报表' }).click();
  await expect.element(library.getByRole('dialog', { name: '导入脱敏报表' })).toBeVisible();
});
