/*
 * Draws the skills that `usePromptSkills` reports and lets the user remove one in two steps. The
 * list itself is not kept here: removing goes through `writePromptSkills`, which the import in the
 * header uses too. Local state holds just the row that asks for confirmation and the last failure
 * to remove.
 */
import { useEffect, useRef, useState } from 'react';
import { serviceUnreachableMessage } from '../../../shared/account.ts';
import { accountState } from '../../account/panel/accountState.ts';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { keepFocusInRows } from '../../shell/ui/keepFocusInRows.ts';
import { PromptSkillImport } from './PromptSkillImport.tsx';
import { usePromptSkills, writePromptSkills } from './promptSkills.ts';

/** The skills that the account has imported on this computer. */
export function LocalPromptSkillsManager() {
  // `owner` has three states: undefined while the account is not known, empty when nobody is
  // signed in, otherwise the account's id. The hints below depend on telling the first two apart.
  const { owner, skills, error } = usePromptSkills();
  const isUnreachable = useStore(accountState, (state) => state.isUnreachable);
  // One name for the whole list, so asking about a second row takes the question back from the
  // first.
  const [confirming, setConfirming] = useState('');
  const [failure, setFailure] = useState('');
  const rows = useRef<HTMLUListElement>(null);
  const hasRows = skills.length > 0;
  // The list element exists only while there are rows, so the effect depends on that switch and
  // not on each change of `skills`. What `keepFocusInRows` returns serves as the cleanup.
  useEffect(() => (hasRows ? keepFocusInRows(rows.current) : undefined), [hasRows]);

  function remove(name: string): void {
    try {
      // A name as the second argument removes that skill; the import passes a parsed skill
      // instead. When this throws, the two lines after it are skipped, so the row goes on asking
      // and the user can try again at once.
      writePromptSkills(owner ?? '', name);
      setConfirming('');
      setFailure('');
    } catch (reason) {
      console.error('Failed to remove a skill:', reason);
      setFailure('未能移除技能，请重新加载后重试。');
    }
  }

  return (
    <section aria-label="本机提示技能" className="grid gap-3 text-sm">
      <header className="flex flex-wrap items-center gap-2">
        <h2 className="mr-auto text-md font-semibold">本机提示技能</h2>
        <PromptSkillImport owner={owner} />
      </header>
      <ErrorLine text={failure || error} />
      {owner === '' && (
        <p className="text-text-secondary">
          {isUnreachable ? serviceUnreachableMessage : '请登录后管理本机提示技能。'}
        </p>
      )}
      {owner && !error && !hasRows && <p className="text-text-secondary">还没有导入的技能。</p>}
      {hasRows && (
        <ul ref={rows} className="divide-y rounded-lg border">
          {skills.map(({ name }) => (
            <li key={name} className="flex min-h-12 items-center gap-2 px-4">
              <span className="flex-1 truncate" title={name}>
                {name}
              </span>
              {name === confirming ? (
                <>
                  <Button size="xs" variant="outline" onClick={() => setConfirming('')}>
                    取消
                  </Button>
                  <Button size="xs" variant="destructive" onClick={() => remove(name)}>
                    确认移除
                  </Button>
                </>
              ) : (
                <Button size="xs" variant="outline" onClick={() => setConfirming(name)}>
                  移除
                </Button>
              )}
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}
