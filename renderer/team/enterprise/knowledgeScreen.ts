import {
  type EnterpriseListing,
  type EnterpriseProject,
  type EnterpriseTeam,
  readEnterpriseListing,
} from '../../../shared/enterprise.ts';
import { announceBillingChange } from '../../account/billingChanges.ts';
import { failureText } from '../../account/requests.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore } from '../../lib/store.ts';
import type { WorkbenchRequester } from '../../shell/workbenchRequest.ts';
import { importOnce } from './importOnce.ts';

export type KnowledgeView = 'files' | 'admin' | 'wecom';

/** A document about to be imported. */
export interface KnowledgeDraft {
  readonly title: string;
  readonly source: string;
  readonly text: string;
}

/** The project that a view of the screen may save documents to. */
export interface KnowledgeDestination {
  /** The enterprise and its project. */
  readonly name: string;
  readonly save: (draft: KnowledgeDraft) => Promise<void>;
}

export interface KnowledgeSelection {
  readonly team: string;
  readonly project: string;
  readonly documentId?: string | undefined;
  readonly view?: 'admin' | undefined;
}

export interface KnowledgeState {
  /** Nothing until the first answer. */
  readonly listing: EnterpriseListing | undefined;
  readonly isLoading: boolean;
  readonly isBusy: boolean;
  readonly error: string;
  readonly status: string;
  readonly teamId: string;
  readonly projectId: string;
  /** Counts the times that the user has gone to another enterprise or project. */
  readonly visit: number;
  readonly view: KnowledgeView;
  readonly dialog: 'team' | 'project' | 'report' | null;
}

/** These can change balances, the billing account or the enterprises that an account may use. */
const billingOperations = new Set(['staff', 'transfer', 'billing', 'member']);

/** Repeated after a lost answer, these make a thing twice, as far as the service lets them. */
const additions = new Set(['create', 'project', 'transfer']);

export const describeError = (error: unknown): string =>
  failureText(error, '操作未完成，请稍后重试。');

export const isLocked = ({ isLoading, isBusy }: KnowledgeState): boolean => isLoading || isBusy;

/** The selected enterprise, else the first. */
export function currentTeam({ listing, teamId }: KnowledgeState): EnterpriseTeam | undefined {
  return listing?.teams.find(({ id }) => id === teamId) ?? listing?.teams[0];
}

/** The selected project of the current enterprise, else its first. */
export function currentProject(state: KnowledgeState): EnterpriseProject | undefined {
  const projects = currentTeam(state)?.projects;
  return projects?.find(({ id }) => id === state.projectId) ?? projects?.[0];
}

/** Names the current enterprise and project: what is begun for them ends with them. */
export const placeOf = (state: KnowledgeState): string =>
  [currentTeam(state)?.id, currentProject(state)?.id].join(' ');

export const canWrite = (team: EnterpriseTeam | undefined): boolean =>
  team !== undefined && team.role !== 'reader';

export const canCreateTeams = ({ listing }: KnowledgeState): boolean =>
  listing !== undefined && !listing.isStaff;

export type KnowledgeScreen = ReturnType<typeof createKnowledgeScreen>;

/** The current project, for whoever may write to it. */
export function destinationIn(
  screen: KnowledgeScreen,
  state: KnowledgeState,
): KnowledgeDestination | undefined {
  const team = currentTeam(state);
  const project = currentProject(state);
  if (!team || !project || !canWrite(team)) return undefined;
  return {
    name: `${team.name} / ${project.name}`,
    save: (draft) => screen.saveDocument(project.id, draft),
  };
}

/** What the screen shows, and its one exclusive task at a time. */
export function createKnowledgeScreen(request: WorkbenchRequester, initial?: KnowledgeSelection) {
  const state = createStore<KnowledgeState>({
    listing: undefined,
    isLoading: true,
    isBusy: false,
    error: '',
    status: '',
    teamId: initial?.team ?? '',
    projectId: initial?.project ?? '',
    visit: 0,
    view: initial?.view ?? 'files',
    dialog: null,
  });
  const change = (part: Partial<KnowledgeState>) => state.set({ ...state.get(), ...part });
  const goTo = (place: Partial<KnowledgeState>) => {
    const before = state.get();
    change(place);
    if (placeOf(state.get()) !== placeOf(before)) change({ visit: before.visit + 1 });
  };
  const askForListing = latestOnly();
  let requester = request;

  async function readListing(): Promise<void> {
    const isLatest = askForListing();
    const listing = readEnterpriseListing(await requester('list'));
    if (isLatest()) change({ listing });
  }

  /** A second task is ignored; the failure of this one is shown. */
  async function runExclusive(task: () => unknown): Promise<void> {
    if (state.get().isBusy) return;
    change({ isBusy: true, error: '', status: '' });
    try {
      await task();
    } catch (error) {
      change({ error: describeError(error) });
    } finally {
      change({ isBusy: false });
    }
  }

  /**
   * Changes something in the cloud and reads the listing anew. It fails only when the change did; a
   * failure of the reading is shown beside the success.
   */
  async function mutateEnterprise(
    operation: string,
    parameters: object,
    success: string,
  ): Promise<unknown> {
    let result: unknown;
    try {
      result = await requester(operation, parameters);
    } catch (error) {
      // It may have been done although the answer was lost: the listing tells.
      if (additions.has(operation)) await readListing().catch(() => undefined);
      throw error;
    }
    change({ status: success });
    if (billingOperations.has(operation)) announceBillingChange();
    await readListing().catch(() =>
      change({ error: '操作已提交，刷新失败。请手动刷新企业资料。' }),
    );
    return result;
  }

  async function saveDocument(projectId: string, draft: KnowledgeDraft): Promise<void> {
    await importOnce(requester, { projectId, ...draft });
    await readListing().catch(() =>
      change({ error: '资料已保存。请刷新企业知识库查看最新内容。' }),
    );
  }

  /** Makes an enterprise, or a project of the enterprise with the given id, and selects it. */
  async function create(name: string, teamId?: string): Promise<void> {
    if (!name) throw new Error('请填写名称。');
    const made = teamId
      ? await mutateEnterprise('project', { teamId, name }, '项目已创建。')
      : await mutateEnterprise('create', { name }, '企业已创建。');
    const { id } = made as { id: string };
    const selection = teamId ? { teamId, projectId: id } : { teamId: id, projectId: '' };
    // A document of WeCom may wait there for a place to be saved to.
    const view = state.get().view === 'wecom' ? 'wecom' : 'files';
    change({ ...selection, view, dialog: null });
  }

  return {
    state,
    initialDocumentId: initial?.documentId,
    runExclusive,
    mutateEnterprise,
    saveDocument,
    create,
    request: ((...question) => requester(...question)) satisfies WorkbenchRequester,
    /** Questions go by the function that the host gave last. */
    setRequester(newest: WorkbenchRequester): void {
      requester = newest;
    },
    /** Reads the first listing. Returns the function that drops what arrives later. */
    open(): () => void {
      readListing()
        .catch((error: unknown) => change({ error: describeError(error) }))
        .finally(() => change({ isLoading: false }));
      return askForListing;
    },
    refresh: () =>
      runExclusive(async () => {
        await readListing();
        change({ status: '企业知识库已刷新。' });
      }),
    setStatus: (status: string) => change({ status }),
    selectTeam: (teamId: string) => goTo({ teamId, projectId: '' }),
    selectProject: (projectId: string) => goTo({ projectId, view: 'files' }),
    showView: (view: KnowledgeView) => change({ view }),
    openDialog: (dialog: KnowledgeState['dialog']) => change({ dialog, error: '' }),
    closeDialog: () => change({ dialog: null, error: '' }),
  };
}
