import type { LanguagePackIssue } from '../../../shared/files.ts';
import type { LanguagePack } from '../../../shared/languagePacks.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { createStore } from '../../lib/store.ts';
import type { CodeSession, Note } from './codeSession.ts';

export type PackAction = 'install' | 'remove' | 'check';

interface PackState {
  /** Absent until the core has told. */
  readonly installed?: boolean;
  readonly busy?: boolean;
}

/** The packs by kind. All editors share them: the core does one thing at a time with a pack. */
export const packStates = createStore<Readonly<Record<string, PackState>>>({});

function change({ kind }: LanguagePack, state: PackState): void {
  const states = packStates.get();
  packStates.set({ ...states, [kind]: { ...states[kind], ...state } });
}

export function formatPackSize(size: number): string {
  return size > 1_000_000 ? `${(size / 1_000_000).toFixed(2)} MB` : `${Math.ceil(size / 1_000)} KB`;
}

export async function refreshPackState(pack: LanguagePack, extension: string): Promise<void> {
  const status = await desktopBridge.languagePack('status', extension).catch(() => undefined);
  change(pack, { installed: status?.installed ?? false });
}

function describeIssues(issues: readonly LanguagePackIssue[], line: number | undefined): Note {
  const [first] = issues;
  if (!first) return { text: '未发现语法问题' };
  const text = `发现 ${issues.length} 项 · 第 ${line} 行 ${first.message}`;
  return { text, isAlert: !first.warning };
}

export async function runPackAction(
  session: CodeSession,
  pack: LanguagePack,
  extension: string,
  action: PackAction,
): Promise<void> {
  if (packStates.get()[pack.kind]?.busy) return;
  const isCheck = action === 'check';
  const { text, isCurrent } = session.snapshot();
  change(pack, { busy: true });
  try {
    const answer = await desktopBridge.languagePack(action, extension, isCheck ? text : undefined);
    const { installed, issues = [] } = answer;
    change(pack, { installed });
    if (!isCurrent()) return;
    const line = session.mark(issues, pack.title);
    if (isCheck) session.note(describeIssues(issues, line));
    else session.note({ text: installed ? '已安装，可在本机检查' : '已移除检查包' });
  } catch {
    await refreshPackState(pack, extension);
    session.note({
      text: isCheck ? '检查失败，请检查文件大小或重新安装' : '操作失败，请检查网络或磁盘空间',
      isAlert: true,
    });
  } finally {
    change(pack, { busy: false });
  }
}
