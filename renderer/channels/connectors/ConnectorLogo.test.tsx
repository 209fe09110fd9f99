/*
 * Checks which picture or letter `ConnectorLogo` ends up with for each kind of name, from known
 * connectors down to custom ones without a usable label.
 */
import { expect, test } from 'vitest';
import { renderScreen } from '../../../tests/screen.tsx';
import { ConnectorLogo } from './ConnectorLogo.tsx';

// `constructor` is a property that plain objects inherit, so a careless lookup by name would find
// something for it.
test.each([
  ['an alias behind a prefix', <ConnectorLogo key="" name="orvane-remote-Lark" />, 'feather'],
  ['the extension of a connector', <ConnectorLogo key="" name="orvane-sorvel" />, 'clapperboard'],
  ['a name with art', <ConnectorLogo key="" name="office" custom />, 'files'],
  ['any other name', <ConnectorLogo key="" name="constructor" />, 'puzzle'],
  ['one of the user’s own', <ConnectorLogo key="" name="x" label=" my tool" custom />, 'M'],
  ['one without a label', <ConnectorLogo key="" name="x" label=" " custom />, '·'],
])('%s', async (_case, logo, shown) => {
  const { container } = await renderScreen(logo);
  // Icons are recognised by the classes of their `svg`; a letter tile has none, so its text is
  // compared instead.
  const drawn = container.querySelector('svg')?.classList.value ?? container.textContent;
  expect(drawn).toContain(shown);
});
