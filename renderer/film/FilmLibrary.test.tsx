/*
 * Drives the rendered library in a browser as a reader would, by its accessible names. The first
 * test follows one open entry through a search that hides it, the second the role filter from its
 * initial choice to all roles.
 */
import { renderScreen } from '../../tests/screen.tsx';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { filmLibraryDocuments } from './documents.ts';
import { FilmLibrary } from './FilmLibrary.tsx';

const field = page.getByRole('searchbox', { name: '搜索影视资料' });
const entry = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * Reads the page at once without retrying, so it needs an awaited expectation before it, or
 * polling, wherever the list may still be changing.
 */
const openTitles = () =>
  [...document.querySelectorAll('[aria-expanded=true]')].map(({ textContent }) => textContent);
const total = filmLibraryDocuments.length;
const [bridges, roughCut] = ['声音桥与字幕计时：25 帧实例', '从一场戏到四镜粗剪'] as const;

test('one document is open at a time; a search that hides it does not close it', async () => {
  await renderScreen(<FilmLibrary role="director" />);
  await expect
    .element(page.getByRole('status'))
    .toHaveTextContent(`${total} 篇资料 · 共 ${total} 篇`);
  await entry(bridges).click();
  await entry(roughCut).click();
  expect(openTitles()).toEqual([roughCut]);
  await expect.element(page.getByText('Orvane · 20261215 · scene-to-rough-cut.md')).toBeVisible();
  await field.fill('没有这样的资料');
  await expect.element(page.getByRole('status')).toHaveTextContent(`0 篇资料 · 共 ${total} 篇`);
  // The entry has left the page along with its title, but the component still holds its key.
  expect(openTitles()).toEqual([]);
  await field.fill('');
  // Emptying the field brings the entry back already open, without another click.
  await expect.poll(openTitles).toEqual([roughCut]);
  await entry(roughCut).click();
  expect(openTitles()).toEqual([]);
});

test('a role narrows the list down, and is chosen at first unless it is the director', async () => {
  await renderScreen(<FilmLibrary role="sound" />);
  const select = page.getByRole('combobox', { name: '筛选影视岗位' });
  await expect.element(select).toHaveTextContent('声音导演');
  // This document is not listed for the sound role, so its absence shows that the filter is
  // applied from the start.
  await expect.element(entry(roughCut)).not.toBeInTheDocument();
  await select.click();
  await page.getByRole('option', { name: '全部岗位' }).click();
  await expect.element(entry(roughCut)).toBeVisible();
});
