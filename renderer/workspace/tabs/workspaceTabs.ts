import { type CloudDocRef, cloudDocServices } from '../../../shared/cloudDocs.ts';
import { baseName } from '../../agent/paths.ts';

export interface WorkspaceTab {
  /** Unique in a panel: a file as the chat names it, or a name that begins with a colon. */
  readonly path: string;
  /** The chat's folder when a file of it was opened. */
  readonly root?: string | undefined;
  /** The chat's copy of an image, a data URL: shown when the file cannot be read. */
  readonly fallback?: string | undefined;
  /** The session of a sub-agent. */
  readonly agent?: string | undefined;
  readonly doc?: CloudDocRef | undefined;
  /** A file that the user picked. */
  readonly file?: File | undefined;
}

export const REVIEW_TAB = ':review';
export const TEAM_TAB = ':team';
export const BROWSER_TAB = ':browser';
export const ACCOUNTS_TAB = ':accounts';

const specialLabels = new Map([
  [TEAM_TAB, '团队'],
  [REVIEW_TAB, '变更'],
  [BROWSER_TAB, '浏览器'],
  [ACCOUNTS_TAB, '账号与运营'],
]);

export const isFileTab = ({ path, doc, agent }: WorkspaceTab): boolean =>
  !doc && !agent && !specialLabels.has(path);

export function tabLabel({ path, doc }: WorkspaceTab): string {
  return doc ? cloudDocServices[doc.provider].name : (specialLabels.get(path) ?? baseName(path));
}

export function tabTooltip(tab: WorkspaceTab): string {
  if (tab.path === BROWSER_TAB) return '内置浏览器';
  return tab.doc?.url ?? (isFileTab(tab) && !tab.file ? tab.path : tabLabel(tab));
}
