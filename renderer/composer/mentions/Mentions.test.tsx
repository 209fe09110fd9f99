import { useRef } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { SkillCatalogEntry } from '../../../shared/cloudCatalogs.ts';
import type { FolderScan } from '../../../shared/files.ts';
import { bridge, renderScreen } from '../../../tests/screen.tsx';
import { DraftField } from '../input/DraftField.tsx';
import { keptDraft } from '../input/drafts.ts';
import { Mentions, type MentionsHandle } from './Mentions.tsx';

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

test.each([
  ['chooses what it then offers', '总结@四月', '总结/reports/四月.md', 0],
  ['sends when it offers nothing', '发给@小李', '发给@小李', 1],
])('an Enter before the list is there %s', async (_name, typed, text, sent) => {
  const scan = Promise.withResolvers<FolderScan>();
  bridge.scanFolder = () => scan.promise;
  draft.set('');
  onEnter.mockClear();
  await renderScreen(<Composer />);
  await userEvent.type(page.getByRole('textbox'), `${typed}{Enter}`);
  expect(onEnter).not.toHaveBeenCalled();
  scan.resolve({ root: '/reports', entries: [{ path: '四月.md', isDirectory: false }] });
  await expect.poll(() => [draft.get(), onEnter.mock.calls.length]).toEqual([text, sent]);
});

test('a skill that comes after its list was closed leaves the next list open', async () => {
  const skill: SkillCatalogEntry = {
    id: 'weekly',
    kind: 'prompt',
    title: '周报',
    description: '',
    category: '办公',
    instructions: '',
  };
  const fetched = Promise.withResolvers<SkillCatalogEntry[]>();
  bridge.orvaneGetSkillCatalog = async (ids) => (ids ? fetched.promise : [skill]);
  draft.set('');
  await renderScreen(<Composer />);
  const option = page.getByRole('option', { name: /周报/ });
  await userEvent.type(page.getByRole('textbox'), '/');
  await expect.element(option).toBeVisible();
  await userEvent.keyboard('{Enter}{Escape}{Backspace}/');
  await expect.element(option).toBeVisible();
  fetched.resolve([{ ...skill, instructions: '先列要点。' }]);
  await new Promise((resolve) => setTimeout(resolve, 50));
  await expect.element(option).toBeVisible();
  expect(draft.get()).toBe('/');
});
