import { dequal } from 'dequal/lite';
import { type AccountProfile, ownerIdOf } from '../../../shared/account.ts';
import type { CloudDocProvider } from '../../../shared/embeddedViews.ts';
import type { LibraryFile, LibrarySnapshot, LibraryTarget } from '../../../shared/library.ts';
import { coreErrorText } from '../../agent/bridge.ts';
import { isMissingFileError } from '../../agent/paths.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore, type Store } from '../../lib/store.ts';
import { listLibraryFiles } from '../../shell/files/libraryFiles.ts';
import { toast } from '../../shell/toasts/toasts.ts';
import type { KnowledgeSelection } from '../../team/enterprise/knowledgeScreen.ts';
import { scopeOf, type TeamScope } from '../../team/teamScope.ts';
import type { LibraryTypeFilter } from './libraryItems.ts';
import { LibraryHistory } from './libraryHistory.ts';
import {
  cloudLocation,
  type LibraryDialog,
  type LibrarySection,
  type LibraryState,
  type LibraryTeamSpace,
  type RecentView,
} from './libraryState.ts';
import { LocalArtifacts } from './localArtifacts.ts';

/** Below this width an online document leaves no room for the directory. */
const WIDE_WINDOW = 1_200;

const allFiles = { typeFilter: '全部类型', search: '', isSearching: false } as const;

function failureText(error: unknown, fallback: string): string {
  if (isMissingFileError(error)) return '该文件已被移动或删除。';
  return coreErrorText(error) || fallback;
}

/** Opens a team's space or leaves it, to begin with a section of the user's own library. */
export type SelectTeam = (team: LibraryTeamSpace | undefined, section?: LibrarySection) => void;

export interface LibraryVisit {
  profile: AccountProfile;
  team: LibraryTeamSpace | undefined;
  initialPage: LibrarySection;
  /** The visit begins there, not with files. */
  enterprise?: KnowledgeSelection | undefined;
  selectTeam: SelectTeam;
}

const openVisits = new Set<Library>();

/** One visit to the library, for one account and one space: what is shown, and where it leads. */
export class Library {
  readonly state: Store<LibraryState>;
  readonly username: string;
  readonly account: string;
  readonly billingTeamId: string | undefined;
  /** Nothing while the space that pays is unavailable. */
  readonly scope: TeamScope | undefined;
  readonly team: LibraryTeamSpace | undefined;
  readonly target: LibraryTarget;
  readonly history: LibraryHistory;
  readonly local: LocalArtifacts;
  readonly selectTeam: SelectTeam;
  readonly #read = latestOnly();
  #asksForFolder: boolean;

  constructor({ profile, team, initialPage, enterprise, selectTeam }: LibraryVisit) {
    const { username, billing } = profile;
    this.username = username;
    this.account = ownerIdOf(profile);
    this.billingTeamId = billing?.teamId ?? undefined;
    this.scope = scopeOf(profile);
    this.team = team;
    this.target = team ? { username, teamId: team.id } : username;
    this.history = new LibraryHistory(this.account);
    this.local = new LocalArtifacts(username);
    this.selectTeam = selectTeam;
    this.#asksForFolder = team?.createFolder ?? false;
    this.state = createStore<LibraryState>({
      ...allFiles,
      section: team ? '我的资料' : initialPage,
      recentView: '最近访问',
      folderId: null,
      destination: enterprise ? { kind: 'enterprise', selection: enterprise } : { kind: 'files' },
      isCollapsed: false,
      isLoading: true,
      busy: '',
      error: '',
      reloads: 0,
    });
  }

  change(part: Partial<LibraryState>): void {
    this.state.set({ ...this.state.get(), ...part });
  }

  /** Returns what ends the visit. Uploads under way go on. */
  open(): () => void {
    openVisits.add(this);
    const stopFollowing = this.history.follow();
    void this.#load();
    return () => {
      openVisits.delete(this);
      this.#read();
      stopFollowing();
    };
  }

  readonly reload = (): void => {
    this.change({ reloads: this.state.get().reloads + 1 });
    void this.#load();
  };

  async #load(): Promise<void> {
    const isLatest = this.#read();
    this.change({ isLoading: true, error: '' });
    try {
      const snapshot = await listLibraryFiles(this.target);
      if (!isLatest()) return;
      this.take(snapshot);
      if (this.#asksForFolder && snapshot.canWrite && snapshot.folders) {
        this.show({ kind: 'folder' });
      }
      this.#asksForFolder = false;
    } catch (error) {
      if (!isLatest()) return;
      const keeps = this.team ? { snapshot: undefined } : {};
      this.change({ ...keeps, isLoading: false, error: failureText(error, '读取资料失败') });
    }
  }

  /**
   * What an operation answers is newer than a listing that is still under way. The user may have
   * left and come back meanwhile.
   */
  take(snapshot: LibrarySnapshot): void {
    this.#read();
    this.change({ snapshot, isLoading: false });
    if (openVisits.has(this)) return;
    for (const visit of openVisits) if (dequal(visit.target, this.target)) visit.take(snapshot);
  }

  /** Runs one operation at a time; a call while another runs does nothing. */
  async runLibraryAction(busy: string, work: () => Promise<unknown>): Promise<void> {
    if (this.state.get().busy) return;
    this.change({ busy, error: '' });
    try {
      await work();
    } catch (error) {
      this.report(failureText(error, '操作失败，请稍后重试'));
    }
    this.change({ busy: '' });
  }

  /** An operation may have been carried out although its answer was lost: the files tell. */
  async #catchUp(): Promise<void> {
    const { snapshot } = this.state.get();
    const newest = await listLibraryFiles(this.target).catch(() => undefined);
    if (newest && this.state.get().snapshot === snapshot) this.take(newest);
  }

  /** A failure is also told when the list of files is not what the user sees by now. */
  report(error: string): void {
    if (error && openVisits.has(this)) void this.#catchUp();
    const { destination, edited } = this.state.get();
    if (openVisits.has(this) && destination.kind === 'files' && !edited) this.change({ error });
    else if (error) toast.error(error);
  }

  readonly goTo = (section: LibrarySection): void => {
    if (this.team) return this.selectTeam(undefined, section);
    // That the files could not be read stays true in every section.
    if (this.state.get().snapshot) this.change({ error: '' });
    this.#showFiles({ section, folderId: null });
  };

  /** The folder that has just got something new. */
  showFolder(folderId: string | null): void {
    this.#showFiles({ section: '我的资料', folderId });
  }

  #showFiles(place: Pick<LibraryState, 'section' | 'folderId'>): void {
    const destination = { kind: 'files' } as const;
    this.change({ ...allFiles, ...place, destination, recentView: '最近访问' });
  }

  readonly openFolder = (folderId: string | null): void => this.change({ folderId, search: '' });

  readonly showRecent = (recentView: RecentView): void => this.change({ recentView });

  readonly filter = (typeFilter: LibraryTypeFilter): void => this.change({ typeFilter });

  readonly search = (search: string): void => this.change({ search });

  readonly toggleSearch = (): void => {
    const { isSearching, destination } = this.state.get();
    const leavesProvider = destination.kind === 'provider';
    this.change({
      isSearching: !isSearching || leavesProvider,
      search: '',
      ...(leavesProvider && { destination: { kind: 'files' } }),
    });
  };

  readonly toggleDirectory = (): void =>
    this.change({ isCollapsed: !this.state.get().isCollapsed });

  readonly openProvider = (provider: CloudDocProvider): void =>
    this.change({
      destination: { kind: 'provider', provider },
      ...(window.innerWidth < WIDE_WINDOW && { isCollapsed: true }),
    });

  readonly leaveProvider = (): void =>
    this.change({ destination: { kind: 'files' }, isCollapsed: false });

  readonly openEnterprise = (selection?: KnowledgeSelection): void =>
    this.change({ destination: { kind: 'enterprise', selection } });

  /** What a former attempt failed with is no matter of a dialog that opens. */
  show(dialog: LibraryDialog | undefined): void {
    this.change({ dialog, error: '' });
  }

  readonly closeDialog = (): void => this.change({ dialog: undefined });

  readonly editOnline = (edited: LibraryFile): void => {
    this.history.change(edited, 'open');
    this.change({ edited });
  };

  readonly leaveEditor = (): void => {
    this.change({ edited: undefined });
    this.reload();
  };

  readonly locate = (folderId: string | null | undefined): string =>
    cloudLocation(this.state.get().snapshot, this.team?.name ?? '我的资料', folderId);
}
