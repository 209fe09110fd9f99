/*
 * Mounts the selector in a fake chat whose extension list lives in component state, and drives it
 * through its switches. The stubbed bridge answers the profile and workbench calls and records
 * what each workbench request asked for, so the tests can compare the requests sent with the
 * extensions loaded. The recording array is shared by the tests in order: the first counts on
 * finding it empty.
 */
import { useState } from 'react';
import { MemoryRouter } from 'react-router';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import { ExtensionSelector } from './ExtensionSelector.tsx';

const toggles: unknown[] = [];
bridge.orvaneGetProfile = async () => ({ username: 'lin', balance: 0 });
bridge.orvaneWorkbenchRequest = async (_area, _operation, parameters) => {
  toggles.push(parameters);
  return { result: { paused: [] } };
};

/**
 * Only names with the orvane- prefix count as bundled, so ledger and archive stand for extensions
 * the user added.
 */
const extension = (name: string, enabled: boolean): ConfiguredExtension => ({
  type: 'stdio',
  name,
  description: '',
  cmd: name,
  args: [],
  bundled: name.startsWith('orvane-'),
  enabled,
});

/** A chat that can load an extension, or cannot. */
function Chat({ load }: { load: () => Promise<boolean> }) {
  const [extensions, setExtensions] = useState([
    extension('orvane-channels', false),
    extension('ledger', true),
    extension('archive', false),
  ]);
  return (
    <MemoryRouter>
      <ExtensionSelector
        extensions={extensions}
        emptyMessage="none"
        noResultsMessage="not found"
        connectorStatus={{ wps: 'paused', feishu: 'paused' }}
        onToggle={async ({ name }) => {
          if (!(await load())) return false;
          // Updating from the known list lets two switches pressed at once both take effect; a
          // list captured at render would lose the first.
          setExtensions((known) =>
            known.map((entry) =>
              entry.name === name ? { ...entry, enabled: !entry.enabled } : entry,
            ),
          );
          return true;
        }}
      />
    </MemoryRouter>
  );
}

const row = (name: string) => page.getByRole('switch', { name });
/**
 * Connector switches carry an aria-label. The others have only a title, which falls back to the
 * raw name because the descriptions are empty, hence lowercase ledger.
 */
const rows = () =>
  page
    .getByRole('switch')
    .elements()
    .map((element) => element.ariaLabel ?? element.getAttribute('title'));

test('connectors that are resumed one after the other load their extension once', async () => {
  const load = vi.fn(async () => true);
  await renderScreen(<Chat load={load} />);
  await row('启用飞书').click();
  await expect.poll(() => toggles).toHaveLength(1);
  // A press is dropped while another connector is being switched, so the second click has to wait
  // for this.
  await expect.element(row('启用WPS')).toHaveAttribute('aria-disabled', 'false');
  await row('启用WPS').click();
  await expect.poll(() => toggles).toHaveLength(2);
  expect(toggles).toEqual([
    { id: 'feishu', enabled: true },
    { id: 'wps', enabled: true },
  ]);
  expect(load).toHaveBeenCalledOnce();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
});

test('a connector stays paused when the chat cannot load what it needs', async () => {
  toggles.length = 0;
  await renderScreen(<Chat load={async () => false} />);
  await row('启用飞书').click();
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('无法在当前对话启用连接器，请重试。');
  // The load comes before the request, so a refused load means that nothing was sent.
  expect(toggles).toEqual([]);
});

test('a row keeps its place for a moment after its switch', async () => {
  await renderScreen(<Chat load={async () => true} />);
  expect(rows()).toEqual(['启用飞书', '启用WPS', 'ledger', 'archive']);
  // Both are pressed at once: two clicks of the mouse may take longer than that moment.
  for (const name of ['Ledger', 'Archive'])
    row(name)
      .element()
      .dispatchEvent(new MouseEvent('click', { bubbles: true }));
  await expect.element(row('Archive')).toBeChecked();
  // Archive is on and ledger off by now, but the order still follows the names that were enabled
  // before the clicks.
  expect(rows()).toEqual(['启用飞书', '启用WPS', 'ledger', 'archive']);
  await expect.poll(rows).toEqual(['启用飞书', '启用WPS', 'archive', 'ledger']);
});
