/*
 * Checks how the model choice behaves in the page: the settings of a cloud model last over a
 * reload, and each chat keeps its own model. Every test signs in to a new application. The second
 * one also starts a model server, adds it as a provider through a separate agent window, and later
 * deletes that provider the same way to see a stale choice refused.
 */
import { expect, type Page, test } from '@playwright/test';
import { AgentWindow } from '../agentWindow.ts';
import { type Application, send, signIn, startApplication } from './application.ts';
import { startModelServer } from './modelServer.ts';

let application: Application;
test.beforeEach(async () => {
  application = await startApplication();
  await signIn(application, application.page);
});
test.afterEach(() => application.stop());

/**
 * This matches while the button's name starts with 模型：. Once a chat uses the added provider, the
 * button is found by `Other/first-model` instead.
 */
const picker = (page: Page) => page.getByRole('button', { name: /^模型：/ });

test('what was set for a cloud model, by mouse and by keys, is there the next time', async () => {
  const { page } = application;
  await page.setViewportSize({ width: 960, height: 640 });
  const effort = page.getByRole('button', { name: '思考强度' });
  const context = page.getByRole('button', { name: '上下文窗口' });
  await picker(page).click();
  // Only a setting that is known by then answers the pointer.
  await expect(effort).toHaveAttribute('aria-haspopup', 'dialog');
  await effort.hover();
  const high = page.getByRole('button', { name: '高', exact: true });
  await expect(high).toBeVisible();
  // The values open beside the setting, not under the pointer.
  await effort.getByText('模型默认').click();
  await high.click();
  await expect(effort).toContainText('高');
  await expect(effort).toBeFocused();

  // From the effort setting, ArrowDown goes on to the context window and ArrowRight opens its
  // values, with the focus on the default.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowRight');
  await expect(page.getByRole('button', { name: '模型默认', exact: true })).toBeFocused();
  await page.keyboard.press('Home');
  const smallest = await page.locator(':focus').innerText();
  // The setting must not show this value yet, or the check after Enter would pass without any
  // change.
  await expect(context).not.toContainText(smallest);
  await page.keyboard.press('Enter');
  await expect(context).toContainText(smallest);

  await page.reload();
  await picker(page).click();
  await expect(effort).toContainText('高');
  await expect(context).toContainText(smallest);
});

test('a chat changes its own model only, and the one before is at hand after a restart', async () => {
  const provider = await startModelServer();
  // Not a constant, because the restart further down brings a new page.
  let { page } = application;
  const agent = await AgentWindow.openBeside(page);
  await agent.addProvider('Other', provider.url, 'first-model');
  agent.close();
  const openChat = (name: string) => page.getByRole('button', { name, exact: true }).click();
  const answer = () => page.getByRole('article').getByRole('button', { name: '复制' });
  // 乙 is created last and so stays open; it is the chat whose model is changed next.
  for (const name of ['甲', '乙']) {
    await openChat('新对话');
    await expect(page.getByRole('heading', { name: 'Orvane，我帮你' })).toBeVisible();
    await send(page, name);
    await expect(answer()).toBeVisible();
  }
  await picker(page).click();
  await page.getByRole('button', { name: '更多模型与服务…' }).click();
  await page.getByRole('combobox', { name: '服务商' }).click();
  await page.getByRole('option', { name: 'Other', exact: true }).click();
  await page.getByRole('button', { name: '使用此模型' }).click();
  await expect(page.getByRole('button', { name: 'Other/first-model' })).toBeVisible();
  // Both the older chat and a new one must still show the first model, so the change did not
  // become a default.
  for (const name of ['甲', '新对话']) {
    await openChat(name);
    await expect(picker(page)).toHaveText('nemotron-demo');
  }

  await application.restart();
  ({ page } = application);
  await openChat('乙');
  // After the restart 乙 still has the added model, and its menu offers the earlier one without
  // going through the dialog.
  await page.getByRole('button', { name: 'Other/first-model' }).click();
  await page.getByRole('menuitem', { name: 'nemotron-demo' }).click();
  await expect(picker(page)).toHaveText('nemotron-demo');

  // A recent model whose provider is gone is refused, and the chat keeps what it has.
  await picker(page).click();
  await page.getByRole('button', { name: '更多模型与服务…' }).click();
  await page.getByRole('combobox', { name: '服务商' }).click();
  await page.getByRole('option', { name: '内置演示模型' }).click();
  await page.getByRole('button', { name: '使用此模型' }).click();
  const other = await AgentWindow.openBeside(page);
  // The provider is deleted behind the page's back, so first-model is still in the menu when it is
  // clicked below.
  await other.nimbrel.providersCustomDelete_unstable({ providerId: 'custom_other' });
  other.close();
  const demo = page.getByRole('button', { name: '内置演示模型/orvane-demo' });
  await demo.click();
  await page.getByRole('menuitem', { name: 'first-model' }).click();
  await expect(page.getByText('模型服务“custom_other”已不存在。').first()).toBeVisible();
  // The button keeps its name, so the refused choice did not replace the chat's model.
  await expect(demo).toBeVisible();
  await provider.stop();
});
