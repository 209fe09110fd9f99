/*
 * Types into a text box joined to the mention popover and checks the draft, the options on show
 * and the calls of `onEnter`. The agent's client and the desktop bridge are replaced, and promises
 * that a test resolves itself decide when a list arrives. This lets keys be pressed before,
 * between and after the answers. All tests share one draft, so each empties it before it renders.
 */
import { useRef } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { SkillCatalogEntry } from '../../../shared/cloudCatalogs.ts';
import type { FolderScan } from '../../../shared/files.ts';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import type { AcpClient } from '../../agent/connection/acpClient.ts';
import { getAcpClient } from '../../agent/connection/acpConnection.ts';
import { DraftField } from '../input/DraftField.tsx';
import { keptDraft } from '../input/drafts.ts';
import { Mentions, type MentionsHandle } from './Mentions.tsx';

// With `spy` the module keeps its real exports but wraps them, so `getAcpClient` can be given
// another result in a test.
vi.mock('../../agent/connection/acpConnection.ts', { spy: true });

const onEnter = vi.fn();
const draft = keptDraft('mentions');

function Composer() {
  const field = useRef<HTMLTextAreaElement>(null);
  const mentions = useRef<MentionsHandle>(null);
  return (
    <>
      <DraftField
        ref={field}
        draft={draft}
        onTyping={() => {}}
        onEdited={() => mentions.current?.follow()}
        onFiles={() => {}}
        onEnter={onEnter}
        answerKey={(event) => mentions.current?.answerKey(event) ?? false}
      />
      <Mentions
        ref={mentions}
        field={field}
        frame={field}
        onSelectSkill={() => {}}
        onEnter={onEnter}
        inlineSkills={false}
        workingDir="/reports"
        sessionId={null}
      />
    </>
  );
}

/**
 * Without `isReady` the commands come at once. The client has no `agentMentionsList_unstable`, so
 * that call throws and `listMentions` goes on without agents.
 */
function playAgent(names: readonly string[], isReady?: Promise<unknown>): void {
  const slashCommandsList_unstable = async () => {
    await isReady;
    const _meta = { commandType: 'Builtin' };
    return { availableCommands: names.map((name) => ({ name, description: '', _meta })) };
  };
  const sourcesList_unstable = async () => ({ sources: [] });
  vi.mocked(getAcpClient).mockResolvedValue({
    nimbrel: { slashCommandsList_unstable, sourcesList_unstable },
  } as unknown as AcpClient);
}

const skill: SkillCatalogEntry = {
  id: 'weekly',
  kind: 'prompt',
  title: '周报',
  description: '',
  category: '办公',
  instructions: '',
};

// The columns are the title, the typed keys, the draft in the end and how often `onEnter` was
// called.
test.each([
  ['one chooses what it then offers', '总结@四月{Enter}', '总结/reports/四月.md', 0],
  ['one sends when it offers nothing', '发给@小李{Enter}', '发给@小李', 1],
  ['two choose a command and send it', '/stat{Enter}{Enter}', '/status', 1],
  ['two do not send a file alone', '@四月{Enter}{Enter}', '/reports/四月.md', 0],
])('of Enters before the list is there %s', async (_name, typed, text, sent) => {
  const scan = Promise.withResolvers<FolderScan>();
  bridge.scanFolder = () => scan.promise;
  // The commands wait for the same promise as the files, so the row with "/" is held back too.
  playAgent(['status'], scan.promise);
  draft.set('');
  onEnter.mockClear();
  await renderScreen(<Composer />);
  await userEvent.type(page.getByRole('textbox'), typed);
  // The popover is still waiting, so the Enters are only counted in `dueEnters`.
  expect(onEnter).not.toHaveBeenCalled();
  scan.resolve({ root: '/reports', entries: [{ path: '四月.md', isDirectory: false }] });
  await expect.poll(() => [draft.get(), onEnter.mock.calls.length]).toEqual([text, sent]);
});

test('a skill that comes after its list was closed leaves the next list open', async () => {
  const fetched = Promise.withResolvers<SkillCatalogEntry[]>();
  bridge.orvaneGetSkillCatalog = async (ids) => (ids ? fetched.promise : [skill]);
  draft.set('');
  await renderScreen(<Composer />);
  const option = page.getByRole('option', { name: /周报/ });
  await userEvent.type(page.getByRole('textbox'), '/');
  await expect.element(option).toBeVisible();
  // Enter starts the fetch, Escape closes its list, and the new "/" opens a second one with the
  // same text in the same place. `takeSkill` compares the trigger objects, so the late skill must
  // not replace this "/".
  await userEvent.keyboard('{Enter}{Escape}{Backspace}/');
  await expect.element(option).toBeVisible();
  fetched.resolve([{ ...skill, instructions: '先列要点。' }]);
  // The right outcome is that nothing changes, which a poll would confirm too early.
  await new Promise((resolve) => setTimeout(resolve, 50));
  await expect.element(option).toBeVisible();
  expect(draft.get()).toBe('/');
});

test('skills that come late do not move the choice to another entry', async () => {
  const market = Promise.withResolvers<SkillCatalogEntry[]>();
  bridge.orvaneGetSkillCatalog = () => market.promise;
  playAgent(['doctor', 'status']);
  draft.set('');
  await renderScreen(<Composer />);
  await userEvent.type(page.getByRole('textbox'), '/');
  await expect.element(page.getByRole('option').nth(1)).toBeVisible();
  // `keepChoice` leaves index 0 alone, so the choice must first move to the second entry.
  await userEvent.keyboard('{ArrowDown}');
  const chosen = page.getByRole('option', { selected: true });
  await expect.element(chosen).toHaveAttribute('aria-posinset', '2');
  // The locator looks the option up anew each time, so the name is read before the list changes.
  const name = chosen.element().textContent;
  market.resolve([skill]);
  // The skill lands above the chosen command, which moves from place 2 to 3 and stays selected.
  await expect.element(chosen).toHaveAttribute('aria-posinset', '3');
  expect(chosen.element().textContent).toBe(name);
});
