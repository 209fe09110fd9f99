import { useState } from 'react';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { Dialog, DialogContent, DialogTitle } from '../ui/Dialog.tsx';

let orders: string[] | undefined;

function Orders() {
  return <p>{orders!.join()}</p>;
}

function Editor() {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <textarea aria-label="Notes" />
      <button onClick={() => setOpen(true)}>Orders</button>
      <Dialog open={isOpen} onOpenChange={setOpen}>
        <DialogContent>
          <DialogTitle>Shop</DialogTitle>
          <Orders />
        </DialogContent>
      </Dialog>
    </>
  );
}

test('a dialog that cannot be drawn costs no text beside it, may be tried again and closes', async () => {
  const logged: string[] = [];
  bridge.logInfo = (text) => void logged.push(text);
  await renderScreen(<Editor />);
  const notes = page.getByLabelText('Notes');
  await notes.fill('half-written');
  await page.getByText('Orders').click();
  await expect.element(page.getByRole('alert')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  await expect.element(notes).toHaveValue('half-written');

  await page.getByText('Orders').click();
  orders = ['one', 'two'];
  await page.getByRole('alert').getByRole('button').click();
  await expect.element(page.getByText('one,two')).toBeVisible();
  expect(logged[0]).toContain('[RENDER ERROR]');
});
