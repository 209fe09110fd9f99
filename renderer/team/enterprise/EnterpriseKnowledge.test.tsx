/*
 * Renders the enterprise library in a browser page with made-up requesters and checks that its
 * parts do not wait for or disturb each other. `request` stands for the enterprise area and
 * `channel` for the one that reads from WeCom, so either can be late or fail alone.
 */
import { expect, test } from 'vitest';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import type { WorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { EnterpriseKnowledge } from './EnterpriseKnowledge.tsx';

const project = { id: 'p', name: '年度资料', documents: [] };
/**
 * The role matters: the button 添加项目 is rendered for an owner only.
 */
const team = {
  id: 't',
  name: '门店',
  role: 'owner',
  projects: [project],
  members: [],
  history: [],
};

const channelAnswers: Readonly<Record<string, object>> = {
  wecomStatus: { configured: true, account: 'ww1', name: '企业微信' },
  wecomResource: { title: '周会', document: '会议记要' },
};
/**
 * An operation without an entry is answered with an empty object and does not fail.
 */
const channel: WorkbenchRequester = async (operation) => channelAnswers[operation] ?? {};

test('documents in WeCom wait for no list of enterprises, and a late one takes nothing typed', async () => {
  // Held open until the field is filled, so that the list surely arrives after the typing.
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
  // With no listing this button comes from the error state, and only because `onStartReport` was
  // given.
  await library.getByRole('button', { name: '导入脱敏报表' }).click();
  await expect.element(library.getByRole('dialog', { name: '导入脱敏报表' })).toBeVisible();
});

test.each([
  ['an enterprise without a project', true, []],
  ['one with a project', true, [project]],
  ['the same in the library', false, [project]],
])('a document that is being corrected waits for a new project: %s', async (_, alone, projects) => {
  bridge.reportUnsavedEdits = () => undefined;
  const made = { ...project, id: 'new', name: '会议' };
  // What the next listing will contain. It grows once the project has been created.
  let shown: object[] = projects;
  const screen = await renderScreen(
    <EnterpriseKnowledge
      documentsOnly={alone}
      accountId="a"
      request={async (operation) => {
        // Creating answers with the id alone, so the name 会议 can reach the page only through a
        // listing that is read afterwards.
        if (operation === 'project') shown = [...projects, made];
        return operation === 'project' ? { id: 'new' } : { teams: [{ ...team, projects: shown }] };
      }}
      channelRequest={channel}
    />,
  );
  // Without `exact`, 在线文档 would also match the button 读取在线文档.
  const press = (name: string) => screen.getByRole('button', { name, exact: true }).click();
  // With `documentsOnly` the WeCom view is fixed; the library starts elsewhere and has to be led
  // there.
  if (!alone) await press('企业微信文档');
  await press('在线文档');
  await screen.getByRole('textbox', { name: '文档 ID' }).fill('d1');
  await press('读取在线文档');
  await screen.getByRole('textbox', { name: '资料正文' }).fill('会议纪要');
  await press('添加项目');
  await screen.getByRole('textbox', { name: '项目名称' }).fill('会议');
  await press('创建项目');
  // The destination has moved to the new project, yet the corrected text below must still be
  // there, so the reader was not mounted again.
  await expect.element(screen.getByText(/^保存至 门店 \/ 会议/)).toBeVisible();
  await expect.element(screen.getByRole('textbox', { name: '资料正文' })).toHaveValue('会议纪要');
});
