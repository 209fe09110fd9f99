import type { FileChange } from '../../agent/activity/lineDiff.ts';
import type { ChatFiles } from '../../shell/files/chatFiles.ts';
import { fileKindLabel, hasKnownKind } from '../../shell/files/fileKinds.ts';

interface ChangeAction {
  readonly label: string;
  readonly run: () => void;
}

/** The file is there, and has no lines that could be compared. */
export function canOnlyOpen(path: string, changes: readonly FileChange[]): boolean {
  const isReviewed =
    changes.some(({ diff }) => diff) || fileKindLabel(path) === '代码与配置' || !hasKnownKind(path);
  return !isReviewed && changes.at(-1)?.kind !== 'delete';
}

/** Shows what tool calls did to a file: its changed lines, or the file itself when it has none. */
export function changeAction(
  files: ChatFiles | undefined,
  path: string,
  changes: readonly FileChange[],
  request: string | undefined,
): ChangeAction | undefined {
  if (files && canOnlyOpen(path, changes))
    return { label: '打开文件', run: () => files.open(path) };
  const review = files?.review;
  if (!review || request === undefined) return undefined;
  return { label: '查看变更', run: () => review(request, path) };
}
