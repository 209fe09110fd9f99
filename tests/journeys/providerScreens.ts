/*
 * Drives the provider settings through the visible page. A journey enters from the account menu,
 * may fill in the form for a provider, and leaves by pressing back twice, so it must stand on the
 * provider screen when it leaves.
 */
import { expect, type Page } from '@playwright/test';
import { chooseInAccountMenu } from './application.ts';
import type { ModelServer } from './modelServer.ts';

export async function openProviders(page: Page): Promise<void> {
  await chooseInAccountMenu(page, '设置');
  await page.getByRole('button', { name: '配置服务商' }).click();
  await expect(page.getByRole('heading', { name: '模型服务商' })).toBeVisible();
}

export async function leaveProviders(page: Page): Promise<void> {
  const back = page.getByRole('button', { name: '返回', exact: true });
  await back.click();
  // Both screens have a back button of this name; the tabs show that the first click has taken
  // effect.
  await expect(page.getByRole('tab', { name: '模型' })).toBeVisible();
  await back.click();
}

export async function addProvider(
  page: Page,
  { url, key }: ModelServer,
  engine: string,
  name: string,
): Promise<void> {
  await page.getByTestId('add-custom-provider-card').getByRole('button').click();
  await page.getByRole('combobox', { name: '接口类型' }).click();
  await page.getByRole('option', { name: engine }).click();
  await page.getByLabel('显示名称').fill(name);
  await page.getByLabel('API 地址').fill(url);
  await page.getByLabel('此服务商需要 API 密钥').check();
  // The loose match also finds the checkbox above, whose label contains these words; the last
  // match is the field.
  await page.getByLabel('API 密钥', { exact: false }).last().fill(key);
  await page.getByLabel('可用模型').fill('first-vision-model, second-model');
  await page.getByRole('button', { name: '添加服务商' }).click();
}
