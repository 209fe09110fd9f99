import { expect, type Page } from '@playwright/test';
import { AgentWindow } from '../agentWindow.ts';
import type { ModelServer } from './modelServer.ts';

/** Chooses in the dialog of the models, which is open. */
export async function chooseModel(
  page: Page,
  list: string,
  option: string,
  model: string,
): Promise<void> {
  await page.getByRole('combobox', { name: list }).click();
  await page.getByRole('option', { name: option, exact: true }).click();
  await page.getByRole('button', { name: '使用此模型' }).click();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await expect(page.getByRole('button', { name: model })).toBeVisible();
}

/** New chats go to the first model of the test's own provider. */
export async function chooseProvider(page: Page, provider: ModelServer): Promise<void> {
  const agent = await AgentWindow.openBeside(page);
  await agent.addProvider('Other', provider.url, 'first-model', 'second-model');
  agent.close();
  await page.getByRole('button', { name: /^模型：/ }).click();
  await page.getByRole('button', { name: '更多模型与服务…' }).click();
  await chooseModel(page, '服务商', 'Other', 'first-model');
}
