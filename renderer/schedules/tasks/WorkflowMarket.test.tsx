/*
 * Tests keeping and starting templates in the market, with the recipe library replaced by an array
 * in memory. Saving adds to that array, and the wrapper's refresh brings it back to the market as
 * its `saved` list. So a button can show the outcome of a save without a real library.
 */
import { useState } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import * as library from '../../agent/recipes/savedRecipes.ts';
import { recipe } from '../../agent/records/recipes.ts';
import { ToastContainer } from '../../shell/toasts/ToastContainer.tsx';
import type { TaskTemplate } from './taskTemplates.ts';
import { WorkflowMarket } from './WorkflowMarket.tsx';

vi.mock(import('../../agent/recipes/savedRecipes.ts'), { spy: true });

const saveRecipe = vi.mocked(library.saveRecipe);
const start = vi.fn<(template: TaskTemplate) => void>();
/**
 * Replaced and never changed in place, so that setting it as state gives React a new array and the
 * market is drawn again.
 */
let kept: library.SavedRecipe[] = [];

beforeEach(() => {
  kept = [];
  start.mockReset();
  vi.mocked(library.listSavedRecipes).mockImplementation(async () => kept);
  bridge.recordRecipeHash = async () => true;
  saveRecipe.mockReset().mockImplementation(async (draft) => {
    kept = [...kept, { id: '1', recipe: recipe.parse(draft), file_path: '', last_modified: '' }];
    return { id: '1', fileName: '', filePath: '' };
  });
});

/**
 * Plays the part of the parent screen: it owns the saved list and shows the toasts in which a
 * failure is told.
 */
function Market({ busy = false }: { busy?: boolean }) {
  const [saved, setSaved] = useState(kept);
  return (
    <>
      <WorkflowMarket
        saved={saved}
        refresh={async () => setSaved(kept)}
        useTemplate={start}
        busy={busy}
      />
      <ToastContainer />
    </>
  );
}

test('a template that could not be kept can be kept after all, and only once', async () => {
  saveRecipe.mockRejectedValueOnce(new Error('磁盘已满。'));
  const screen = await renderScreen(<Market />);
  const tile = screen.getByRole('listitem').filter({ hasText: '收支对账' });
  // Counted from zero, so this is the tile's second button. It is found by place because its text
  // changes once the template is kept.
  const add = tile.getByRole('button').nth(1);
  await add.click();
  await expect.element(screen.getByText('磁盘已满。')).toBeVisible();
  await expect.element(add).toHaveTextContent('添加到我的');
  const button = add.element();
  // Both clicks are sent in one go, before the first save can finish. Clicks through the locator
  // would each wait and might miss that moment.
  for (let press = 0; press < 2; press += 1)
    button.dispatchEvent(new MouseEvent('click', { bubbles: true }));
  await expect.element(add).toHaveTextContent('已添加');
  await add.click({ force: true });
  // One refused call and one that succeeded. Neither the second press nor the click after 已添加 adds
  // another.
  expect(saveRecipe).toHaveBeenCalledTimes(2);
});

test('a task starts from the details, which close; nothing starts or is kept meanwhile', async () => {
  const screen = await renderScreen(<Market />);
  await screen.getByRole('button', { name: /^数据财务 收支对账/ }).click();
  const dialog = screen.getByRole('dialog');
  await dialog.getByRole('button', { name: '立即使用' }).click();
  await expect.element(dialog).not.toBeInTheDocument();
  expect(start.mock.calls[0]?.[0].title).toBe('收支对账');

  await screen.rerender(<Market busy />);
  await expect.element(screen.getByRole('button', { name: '立即使用' }).first()).toBeDisabled();
  // Forced, as an ordinary click would first wait for the button to become enabled.
  await screen.getByRole('button', { name: '添加到我的' }).first().click({ force: true });
  expect(saveRecipe).not.toHaveBeenCalled();
});
