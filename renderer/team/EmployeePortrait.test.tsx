/*
 * Renders one face from each of the two sheets and waits until its opacity shows that the sheet
 * has loaded.
 */
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { EmployeePortrait } from './EmployeePortrait.tsx';

test.each([
  ['marketing-director', 'director', '0'],
  ['film-director', 'director', 'film-0'],
])('the face of %s appears with its sheet', async (id, role, portrait) => {
  const { container } = await render(<EmployeePortrait role={role} employeeId={id} size={28} />);
  const face = container.querySelector<HTMLElement>(`[data-portrait="${portrait}"]`);
  // The radius is 28 × 0.21 = 5.88, rounded to 6.
  await expect.element(face).toHaveStyle({ opacity: '1', width: '28px', borderRadius: '6px' });
});
