/*
 * Draws the buttons for the language pack that matches a file's extension, from the state that
 * `packStates` keeps under the pack's kind. An effect asks for a refresh of that state when the
 * pack or extension changes. Presses go to `runPackAction` together with the session, and the
 * store brings back whether the pack is installed or busy. Files whose packs share a kind
 * therefore show the same state.
 */
import { Download, ListChecks, Trash2 } from 'lucide-react';
import { useEffect } from 'react';
import { findLanguagePack } from '../../../shared/languagePacks.ts';
import { fileExtension } from '../../agent/paths.ts';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import type { CodeSession } from './codeSession.ts';
import {
  formatPackSize,
  type PackAction,
  packStates,
  refreshPackState,
  runPackAction,
} from './syntaxCheck.ts';

/** Installs, runs and removes the checker for the file; nothing where there is none. */
export function SyntaxCheckControl({ name, session }: { name: string; session: CodeSession }) {
  const extension = fileExtension(name);
  const pack = findLanguagePack(extension);
  // No pack and a state not yet known both end in the empty object, and so in `installed` being
  // undefined.
  const { installed, busy = false } = useStore(packStates, (all) => pack && all[pack.kind]) ?? {};
  useEffect(() => {
    if (pack) void refreshPackState(pack, extension);
  }, [pack, extension]);
  // `false` is a known answer and leads to the install button; only undefined draws nothing. The
  // return stands after the hooks, since React needs them to run in the same order at each render.
  if (!pack || installed === undefined) return null;

  const run = (action: PackAction) => void runPackAction(session, pack, extension, action);
  const Icon = installed ? ListChecks : Download;
  const label = installed ? '检查语法' : `安装语法检查 · ${formatPackSize(pack.size)}`;
  return (
    <>
      <Button
        size="xs"
        variant="ghost"
        title={`${pack.title} · 仅在本机检查语法，不上传代码`}
        // Not `disabled`: the keyboard would lose its place at every check.
        aria-disabled={busy}
        className="aria-disabled:cursor-not-allowed aria-disabled:opacity-50"
        onClick={() => run(installed ? 'check' : 'install')}
      >
        {busy ? <Spinner className="size-3" /> : <Icon aria-hidden />}
        {busy ? '处理中…' : label}
      </Button>
      {installed && (
        <IconButton
          size="sm"
          label={`卸载${pack.title}检查包`}
          disabled={busy}
          onClick={() => run('remove')}
        >
          <Trash2 aria-hidden />
        </IconButton>
      )}
    </>
  );
}
