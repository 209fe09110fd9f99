/*
 * Checks that the second click of a double click is swallowed when the first has changed what lies
 * under the pointer, and counts when the control is still the same. Small components count their
 * presses in an `<output>`, which the tests read by its role `status`. The click listener is
 * installed once and remembers the last first click across tests.
 */
import { useState } from 'react';
import { beforeAll, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { renderScreen } from '../../tests/screen.tsx';
import { ignoreClicksOnWhatReplaced } from './doubleClicks.ts';
import { Button } from './ui/Button.tsx';
import { Checkbox } from './ui/Checkbox.tsx';
import { DialogFrame } from './ui/DialogFrame.tsx';

// Once for the file, as the function returns nothing to remove its listeners with.
beforeAll(ignoreClicksOnWhatReplaced);

/** Notes what is pressed, one after the other. */
function Presses({ buttons }: { buttons: readonly string[] }) {
  const [pressed, setPressed] = useState(0);
  // Past the end of the list there is no name and so no button. "Keyed" gets its own key, which
  // makes React build a new element; other names share one, so only the text changes.
  const name = buttons[pressed];
  return (
    <>
      {name && (
        <Button key={name === 'Keyed' ? 'own' : 'shared'} onClick={() => setPressed(pressed + 1)}>
          {name}
        </Button>
      )}
      <output>{pressed}</output>
    </>
  );
}

function Opener() {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button onClick={() => setOpen(true)}>Open</Button>
      {isOpen && (
        <DialogFrame title="Asked" onClose={() => setOpen(false)}>
          Text
        </DialogFrame>
      )}
    </>
  );
}

function Toggle() {
  const [count, setCount] = useState(0);
  // The text changes with each press, but `aria-pressed` marks a toggle, whose wording is not
  // compared. Both clicks count: 0 to 2.
  const isOn = count % 2 === 1;
  return (
    <>
      <Button aria-pressed={isOn} onClick={() => setCount(count + 1)}>
        {isOn ? 'On' : 'Off'}
      </Button>
      <output>{count}</output>
    </>
  );
}

function Choice() {
  const [count, setCount] = useState(0);
  return (
    <>
      <Checkbox checked={count % 2 === 1} onChange={() => setCount(count + 1)}>
        Choice
      </Checkbox>
      <output>{count}</output>
    </>
  );
}

const asksIn = (buttons: readonly string[]) => () => <Presses buttons={buttons} />;

// The last column is the number of presses that got through: 1 when the second click is swallowed,
// 2 when both count.
test.each([
  ['the same element with another text', 'Delete', asksIn(['Delete', 'Sure']), '1'],
  ['another element in its place', 'Delete', asksIn(['Delete', 'Keyed']), '1'],
  ['the same button', 'Next', asksIn(['Next', 'Next', 'Next']), '2'],
  ['a toggle', 'Off', Toggle, '2'],
  ['the text of a checkbox', 'Choice', Choice, '2'],
])('a double click on what becomes %s', async (_, text, View, pressed) => {
  await renderScreen(<View />);
  await page.getByText(text).dblClick();
  await expect.element(page.getByRole('status')).toHaveTextContent(pressed);
});

test('a dialog that a double click opens stays, and a click beside it closes it', async () => {
  await renderScreen(<Opener />);
  await page.getByRole('button', { name: 'Open' }).dblClick();
  // Gives a wrongly passed second click time to close the dialog before the check.
  await new Promise((resolve) => setTimeout(resolve, 300));
  await expect.element(page.getByRole('dialog')).toBeVisible();
  await page.elementLocator(document.querySelector('[data-slot="dialog-overlay"]')!).click({
    position: { x: 5, y: 5 },
  });
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

test('the second click counts when the first one only activated the window', async () => {
  await renderScreen(<Presses buttons={['Delete', 'Sure']} />);
  // This click makes the listener remember a place without a control, so the next click with
  // `detail` 2 lands on something else and is swallowed.
  await page.getByRole('status').click();
  const press = () =>
    page
      .getByRole('button')
      .element()
      .dispatchEvent(new MouseEvent('click', { detail: 2, bubbles: true }));
  press();
  await expect.element(page.getByRole('status')).toHaveTextContent('0');
  // After a focus event the next click is taken as a first one, even with `detail` 2.
  window.dispatchEvent(new FocusEvent('focus'));
  press();
  await expect.element(page.getByRole('status')).toHaveTextContent('1');
  // The button now says "Sure" where "Delete" was remembered, so this press is swallowed;
  // otherwise the button would be gone.
  press();
  await expect.element(page.getByRole('button')).toHaveTextContent('Sure');
});
