/*
 * Drives the agent settings cards and the hints file editor in a browser, as a user would, and
 * checks both what they show and what they store. For the cards, `stored` plays the configuration
 * of the agent and `writes` logs each successful write in order. Both are shared by the tests:
 * `beforeEach` empties the log, and `show` has to be called to put a configuration in place before
 * a card reads it. The hints file tests replace functions of the bridge instead.
 */
import type { ReactNode } from 'react';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import * as providers from '../../agent/providers/providers.ts';
import * as builtin from '../../shell/config/builtinExtensions.ts';
import * as agent from '../../shell/config/config.ts';
import { ConfigProvider } from '../../shell/config/ConfigContext.tsx';
import { MessageBoxHost } from '../../shell/dialogs/MessageBoxHost.tsx';
import { AgentSettingsSection } from '../agent/AgentSettingsSection.tsx';
import { HintsFileEditor } from '../chat/HintsFileEditor.tsx';
import { SecuritySettings } from '../chat/SecuritySettings.tsx';

// With `spy` the real functions stay in place until a test replaces one, so helpers such as
// `hasMaskedValue` still run as they are.
vi.mock(import('../../shell/config/config.ts'), { spy: true });
vi.mock(import('../../shell/config/builtinExtensions.ts'), { spy: true });
vi.mock(import('../../agent/providers/providers.ts'), { spy: true });

let stored: Record<string, unknown>;
/**
 * One entry for each write: key and value, followed by 'secret' for a secret.
 */
let writes: unknown[][];

beforeEach(() => {
  writes = [];
  // Serves storing and removing alike; a removal is logged as a write of undefined.
  const write = async (key: string, value: unknown, isSecret = false) => {
    writes.push(isSecret ? [key, value, 'secret'] : [key, value]);
    // Secrets are logged only, so reading the whole configuration does not reveal them.
    if (!isSecret) stored[key] = value;
  };
  // A copy, so that a later write cannot change the object which a card already holds.
  vi.mocked(agent.readAllConfig).mockImplementation(async () => ({ ...stored }));
  vi.mocked(agent.readConfig).mockResolvedValue(null);
  vi.mocked(agent.upsertConfig).mockImplementation(write);
  vi.mocked(agent.removeConfig).mockImplementation((key, isSecret) =>
    write(key, undefined, isSecret),
  );
  vi.mocked(providers.acpListProviderDetails).mockResolvedValue([]);
  vi.mocked(builtin.loadExtensionsAtStart).mockResolvedValue({ extensions: [], warnings: [] });
});

/**
 * `stored` must be set before rendering, because the card reads it as it starts. Names missing
 * from `environment` answer undefined.
 */
function show(card: ReactNode, config: typeof stored, environment: Record<string, string> = {}) {
  stored = config;
  Object.assign(window, { appConfig: { get: (key: string) => environment[key] } });
  return renderScreen(<ConfigProvider>{card}</ConfigProvider>);
}

/**
 * Without `exact`, "Turns" would also match longer labels that contain it.
 */
const field = (label: string) => page.getByLabelText(label, { exact: true });

/**
 * The Tab matters: it leaves the field, and leaving is what makes a field store its text.
 */
async function enter(label: string, text: string): Promise<void> {
  await field(label).fill(text);
  await userEvent.tab();
}

describe('the agent loop', () => {
  // The columns are label, typed text, number shown and value stored. 75.5 percent is stored as
  // 0.755, and 100 is first cut to 99. An empty number field reads as null, and clearing the
  // cutoff stores undefined, which removes it.
  test.each([
    ['Turns', '0', 1, 1],
    ['Turns', '20000', 10_000, 10_000],
    ['Turns', '12.6', 13, 13],
    ['Threshold %', '75.5', 75.5, 0.755],
    ['Threshold %', '100', 99, 0.99],
    ['Token limit', '1500', 1_500, 1_500],
    ['Cutoff', '', null, undefined],
  ])('%s: "%s" shows %s and stores %s', async (label, typed, shown, value) => {
    // The cutoff starts at 4, so that clearing it is a real change.
    await show(<AgentSettingsSection />, {
      NIMBREL_TOOL_PAIR_SUMMARIZATION: true,
      NIMBREL_TOOL_CALL_CUTOFF: 4,
    });
    await enter(label, typed);
    await expect.element(field(label)).toHaveValue(shown);
    // Comparing the whole list also proves that there was just one write.
    await expect.poll(() => writes.map(([, written]) => written)).toEqual([value]);
  });

  test('defaults are never stored: not after a failed read, not by passing through', async () => {
    vi.mocked(agent.readAllConfig).mockRejectedValue(new Error('Line 3 is wrong'));
    await show(<AgentSettingsSection />, { NIMBREL_MAX_TURNS: 7 });
    await expect.element(page.getByRole('alert')).toHaveTextContent('Line 3 is wrong');
    await expect.element(field('Turns')).toBeDisabled();
    await expect.element(field('Enable Slash commands')).toBeDisabled();

    vi.mocked(agent.readAllConfig).mockResolvedValue(stored);
    // The second read succeeds with 7, which differs from the default of 1000, so the field must
    // be showing the stored value.
    await page.getByRole('button', { name: 'Try again' }).click();
    await expect.element(field('Turns')).toHaveValue(7);
    await field('Turns').click();
    // Focus passes through further controls without any typing; a field that stored its default on
    // leaving would show up in `writes`.
    await userEvent.keyboard('{Tab}{Tab}{Tab}');
    expect(writes).toEqual([]);
  });

  test('the key is stored as a secret, and stays in its field when that fails', async () => {
    await show(<AgentSettingsSection />, { NIMBREL_AUTO_EFFORT_ENABLED: true });
    // Only the first attempt fails. It replaces `write` for that call, so the log holds nothing of
    // it.
    vi.mocked(agent.upsertConfig).mockRejectedValueOnce(new Error('The disk is full'));
    await field('TypeSafe API key').fill(' key ');
    await page.getByRole('button', { name: 'Save key' }).click();
    // The field keeps the text exactly as typed, spaces included, while the stored key is trimmed
    // to "key".
    await expect.element(field('TypeSafe API key')).toHaveValue(' key ');
    await page.getByRole('button', { name: 'Save key' }).click();
    await page.getByRole('button', { name: 'Remove key' }).click();
    await expect
      .poll(() => writes)
      .toEqual([
        ['TYPESAFE_API_KEY', 'key', 'secret'],
        ['TYPESAFE_API_KEY', undefined, 'secret'],
      ]);
  });
});

describe('injection detection', () => {
  const on = { SECURITY_PROMPT_ENABLED: true };
  const toggle = (name: string) => page.getByRole('switch', { name, exact: true });

  test('a token being typed outlives the slow saving of the address before it', async () => {
    await show(<SecuritySettings />, { ...on, SECURITY_COMMAND_CLASSIFIER_ENABLED: true });
    // An address without its scheme is refused but stays in the field; the list at the end shows
    // that it was never written.
    await enter('Classification Endpoint', 'example.com');
    await expect.element(page.getByRole('alert')).toHaveTextContent('https://');
    await expect.element(field('Classification Endpoint')).toHaveValue('example.com');

    const reread = Promise.withResolvers<typeof stored>();
    // Holds back the next read of the configuration, so the saving of the address is still under
    // way while the token is typed.
    vi.mocked(agent.readAllConfig).mockReturnValueOnce(reread.promise);
    await enter('Classification Endpoint', 'https://example.com');
    // The Tab in `enter` has already moved the focus to the token field.
    await userEvent.keyboard('first');
    // The read ends in the middle of the typing. A card that reset its fields now would lose
    // "first".
    reread.resolve({ ...stored });
    await userEvent.keyboard('-second{Tab}');
    await expect
      .poll(() => writes)
      .toEqual([
        ['SECURITY_COMMAND_CLASSIFIER_ENDPOINT', 'https://example.com'],
        ['SECURITY_COMMAND_CLASSIFIER_TOKEN', 'first-second', 'secret'],
      ]);
  });

  test('a threshold out of range gives way to the stored one', async () => {
    await show(<SecuritySettings />, { ...on, SECURITY_PROMPT_THRESHOLD: 0.5 });
    // Unlike the numbers of the agent loop, which are moved to the nearest limit, these are
    // dropped and 0.5 comes back. None of the three is written.
    for (const text of ['0', '1.5', '']) {
      await enter('Detection Threshold', text);
      await expect.element(field('Detection Threshold')).toHaveValue(0.5);
    }
    await enter('Detection Threshold', '0.01');
    await expect.poll(() => writes).toEqual([['SECURITY_PROMPT_THRESHOLD', 0.01]]);
  });

  test('an organisation locks the switches and names the models', async () => {
    const prompt = { model_type: 'prompt' };
    // The configuration is empty, so whatever is active or locked here comes from the environment
    // in the third argument.
    await show(
      <SecuritySettings />,
      {},
      {
        SECURITY_PROMPT_ENABLED_OVERRIDE: 'true',
        SECURITY_COMMAND_CLASSIFIER_ENABLED_OVERRIDE: 'true',
        SECURITY_ML_MODEL_MAPPING: JSON.stringify({
          c: { model_type: 'command' },
          one: prompt,
          two: prompt,
        }),
      },
    );
    await expect.element(page.getByText('Command classifier active')).toBeVisible();
    await expect.element(toggle('Enable Prompt Injection Detection')).toBeDisabled();
    await expect.element(toggle('Enable Command Injection ML Detection')).toBeDisabled();
    await toggle('Enable Prompt Injection ML Detection').click();
    // "one" is the first model of the type "prompt"; the entry before it has another type and is
    // passed over.
    await expect.element(page.getByRole('combobox')).toHaveTextContent('one');
    await expect
      .poll(() => writes)
      .toEqual([
        ['SECURITY_PROMPT_CLASSIFIER_ENABLED', true],
        ['SECURITY_PROMPT_CLASSIFIER_MODEL', 'one'],
      ]);
  });
});

describe('the hints file', () => {
  const save = page.getByRole('button', { name: 'Save' });
  const editor = <HintsFileEditor directory="/project" onClose={() => undefined} />;
  // The answer for a project that has no hints file yet, which is not an error.
  const missing = { file: '', filePath: '', found: false, error: null };
  bridge.reportUnsavedEdits = () => undefined;

  test('cannot be saved while it is read, nor after that failed', async () => {
    // Keeps the reading open until the test resolves it, so that the button can be checked both
    // before and after the failure.
    const reading = Promise.withResolvers<string>();
    bridge.readNimbrelhints = async () => ({ ...missing, error: await reading.promise });
    await renderScreen(editor);
    await expect.element(save).toBeDisabled();
    reading.resolve('Unable to read');
    await expect.element(page.getByRole('alert')).toHaveTextContent('Unable to read');
    await expect.element(save).toBeDisabled();
  });

  test('keeps its text for another try when saving fails', async () => {
    bridge.readNimbrelhints = async () => missing;
    // A failed save is reported as false, not as a rejection; every later call succeeds.
    const write = vi
      .fn<(text: string) => Promise<boolean>>()
      .mockResolvedValueOnce(false)
      .mockResolvedValue(true);
    bridge.writeNimbrelhints = write;
    await renderScreen(editor);
    await page.getByRole('textbox').fill('Use tabs');
    await save.click();
    await expect.element(page.getByRole('alert')).toHaveTextContent('Failed to save');
    await save.click();
    await expect.element(page.getByText('found at: /project/.nimbrelhints')).toBeVisible();
    expect(write.mock.calls).toEqual([['Use tabs'], ['Use tabs']]);
  });

  test('loses no text by a click beside it or by Escape', async () => {
    bridge.readNimbrelhints = async () => missing;
    const onClose = vi.fn();
    await renderScreen(
      <>
        <HintsFileEditor directory="/project" onClose={onClose} />
        <MessageBoxHost />
      </>,
    );
    const text = page.getByRole('textbox');
    await text.fill('Use tabs');
    // Clicks near the corner of the overlay, outside the dialog itself.
    await userEvent.click(document.querySelector('[data-slot="dialog-overlay"]')!, {
      position: { x: 5, y: 5 },
    });
    await userEvent.keyboard('{Escape}');
    // This button goes on editing, the one further down discards the changes. Only the second may
    // close the editor, and just once.
    await page.getByRole('button', { name: '继续编辑' }).click();
    await expect.element(text).toHaveValue('Use tabs');
    expect(onClose).not.toHaveBeenCalled();
    await userEvent.keyboard('{Escape}');
    await page.getByRole('button', { name: '放弃修改' }).click();
    await expect.poll(() => onClose.mock.calls.length).toBe(1);
  });
});

test('a choice that was stored while its answer was lost is shown as it is stored', async () => {
  await show(<SecuritySettings />, { SECURITY_PROMPT_ENABLED: true });
  // The value is stored before the error is thrown, so the card sees a failure although the write
  // took place. Going back to the old state would show the switch wrongly as on.
  vi.mocked(agent.upsertConfig).mockImplementation(async (key, value) => {
    stored[key] = value;
    throw new Error('The connection was lost.');
  });
  const toggle = page.getByRole('switch').first();
  await expect.element(toggle).toBeChecked();
  await toggle.click();
  await expect.element(toggle).not.toBeChecked();
});
