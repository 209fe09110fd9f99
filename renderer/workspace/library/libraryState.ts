import type { EnterpriseTeam } from '../../../shared/enterprise.ts';
import type { CloudDocProvider } from '../../../shared/embeddedViews.ts';
import type { LibraryFile, LibraryFolder, LibrarySnapshot } from '../../../shared/library.ts';
import type { KnowledgeSelection } from '../../team/enterprise/knowledgeScreen.ts';
import type { DocumentKind } from './dialogs/newDocument.ts';
import type { LibraryTypeFilter } from './libraryItems.ts';

export type LibrarySection = '最近' | '本地产物' | '我的资料';

export const recentViews = ['最近访问', '与我共享', '我的收藏'] as const;
export type RecentView = (typeof recentViews)[number];

export interface LibraryTeamSpace {
  readonly id: string;
  readonly name: string;
  readonly role: EnterpriseTeam['role'];
  /** Asks for a new folder as soon as the space is there. */
  readonly createFolder: boolean;
}

/** What stands beside the directory. */
export type Destination =
  | { readonly kind: 'files' }
  | { readonly kind: 'provider'; readonly provider: CloudDocProvider }
  | { readonly kind: 'enterprise'; readonly selection?: KnowledgeSelection | undefined };

export type LibraryDialog =
  | { readonly kind: 'preview' | 'import'; readonly file: File }
  | { readonly kind: 'create'; readonly documentKind: DocumentKind }
  /** Without a folder it makes a new one. */
  | { readonly kind: 'folder'; readonly folder?: LibraryFolder | undefined }
  | { readonly kind: 'move' | 'delete'; readonly item: LibraryFile }
  | {
      readonly kind: 'teams';
      readonly teams: readonly EnterpriseTeam[];
      readonly createFolder: boolean;
    };

export interface LibraryState {
  readonly section: LibrarySection;
  readonly recentView: RecentView;
  readonly typeFilter: LibraryTypeFilter;
  readonly isSearching: boolean;
  readonly search: string;
  /** The open cloud folder; null for the root. */
  readonly folderId: string | null;
  readonly destination: Destination;
  readonly isCollapsed: boolean;
  readonly snapshot?: LibrarySnapshot | undefined;
  /** The snapshot is being read. */
  readonly isLoading: boolean;
  /** What the running operation does, for the user; empty when none runs. */
  readonly busy: string;
  readonly error: string;
  /** Raised by each reload, for the lists that read for themselves. */
  readonly reloads: number;
  readonly dialog?: LibraryDialog | undefined;
  /** The file that is being edited online. */
  readonly edited?: LibraryFile | undefined;
}

export const isBusy = ({ busy, isLoading }: LibraryState): boolean => busy !== '' || isLoading;

/** A team's space can only be read until it says that the user may change it. */
export const isReadOnly = (
  team: LibraryTeamSpace | undefined,
  { snapshot }: LibraryState,
): boolean => team !== undefined && snapshot?.canWrite !== true;

export const creationFolder = ({ section, destination, folderId }: LibraryState): string | null =>
  section === '我的资料' && destination.kind === 'files' ? folderId : null;

/** The folders from the outermost to the folder itself. */
function folderPath(folders: readonly LibraryFolder[], id: string | null): string[] {
  const path = new Set<LibraryFolder>();
  let folder = folders.find((known) => known.id === id);
  // A folder that lies in itself would lead round and round.
  while (folder && !path.has(folder)) {
    path.add(folder);
    const { parentId } = folder;
    folder = folders.find((known) => known.id === parentId);
  }
  return [...path].map(({ name }) => name).toReversed();
}

export const cloudLocation = (
  snapshot: LibrarySnapshot | undefined,
  root: string,
  id: string | null | undefined,
): string => [root, ...folderPath(snapshot?.folders ?? [], id ?? null)].join(' / ');
