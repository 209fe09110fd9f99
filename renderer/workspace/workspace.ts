import { classifyCloudDocLink } from '../../shared/cloudDocs.ts';
import type { DelegationParse } from '../agent/activity/delegations.ts';
import { pathKey } from '../agent/paths.ts';
import { createStore } from '../lib/store.ts';
import { showConfirmDialog } from '../shell/dialogs/messageBox.ts';
import {
  ACCOUNTS_TAB,
  BROWSER_TAB,
  REVIEW_TAB,
  TEAM_TAB,
  type WorkspaceTab,
} from './tabs/workspaceTabs.ts';

const MAX_TABS = 12;

interface TabStatus {
  readonly dirty: boolean;
  readonly busy: boolean;
}

export interface WorkspaceState {
  readonly tabs: readonly WorkspaceTab[];
  /** The path of a tab, or empty. */
  readonly active: string;
  readonly visible: boolean;
  /** The tabs that are dirty or busy, by path: nothing replaces them or pushes them out. */
  readonly pinned: ReadonlyMap<string, TabStatus>;
  /** A new record for each request, so that the same address can be loaded again. */
  readonly browserTarget?: { readonly url: string } | undefined;
  readonly reviewTarget: {
    readonly request?: string | undefined;
    readonly path?: string | undefined;
  };
  /** Raised by each request, so that the same change can be shown again. */
  readonly reviews: number;
}

/** The chat names one file now from the folder on, now by its whole path. */
function isSameTab(known: WorkspaceTab, tab: WorkspaceTab): boolean {
  const { root, path } = tab;
  if (known.path === path) return true;
  return !!root && known.root === root && pathKey(root, known.path) === pathKey(root, path);
}

function withTab(state: WorkspaceState, tab: WorkspaceTab, replace: boolean): WorkspaceState {
  const { tabs, pinned, active } = state;
  const known = tabs.find((other) => isSameTab(other, tab));
  if (!known) {
    const dropped =
      tabs.length >= MAX_TABS && tabs.find(({ path }) => !pinned.has(path) && path !== active);
    const kept = tabs.filter((other) => other !== dropped);
    return { ...state, tabs: [...kept, tab], active: tab.path };
  }
  const { path } = known;
  const hasNewCopy = tab.fallback !== undefined && tab.fallback !== known.fallback;
  const isReplaced = (replace || hasNewCopy || tab.root !== known.root) && !pinned.has(path);
  const next = isReplaced ? tabs.with(tabs.indexOf(known), { ...tab, path }) : tabs;
  return { ...state, tabs: next, active: path };
}

function withoutTab(state: WorkspaceState, path: string): WorkspaceState {
  const tabs = state.tabs.filter((tab) => tab.path !== path);
  return {
    ...state,
    tabs,
    active: state.active === path ? (tabs.at(-1)?.path ?? '') : state.active,
    visible: state.visible && tabs.length > 0,
    browserTarget: path === BROWSER_TAB ? undefined : state.browserTarget,
  };
}

const confirmClosing = () =>
  showConfirmDialog({
    title: '关闭未保存的文件？',
    message: '本次修改将被放弃。',
    confirmLabel: '放弃并关闭',
    cancelLabel: '继续编辑',
    tone: 'warning',
    icon: 'edit',
  });

/** The tabs beside one chat. They are kept nowhere and end with its view. */
export class Workspace {
  readonly state = createStore<WorkspaceState>({
    tabs: [],
    active: '',
    visible: false,
    pinned: new Map(),
    reviewTarget: {},
    reviews: 0,
  });
  /** The tabs whose question is open: a double click asks once. */
  readonly #closing = new Set<string>();
  /** The panel opens by itself once at most, and never after the user has handled it. */
  #mayOpenTeam = true;
  readonly #seenJobs = new Set<string>();
  #isFolded = false;
  /** The browser shows a page that the user went to. */
  #hasOwnPage = false;

  #change(change: Partial<WorkspaceState>): void {
    if (change.visible) this.#isFolded = false;
    this.state.set({ ...this.state.get(), ...change });
  }

  /** Whether the user reads or writes something here that another tab would take out of sight. */
  #isInUse(hasFocus: boolean): boolean {
    const { active, pinned } = this.state.get();
    const isOwnPage = active === BROWSER_TAB && this.#hasOwnPage;
    return hasFocus || pinned.size > 0 || isOwnPage || this.findTab(active)?.doc !== undefined;
  }

  /** With `replace`, a tab that is open already shows its content anew. */
  openTab(tab: WorkspaceTab, replace = false): void {
    this.#change({ ...withTab(this.state.get(), tab, replace), visible: true });
  }

  /** Opens what a run has made. The panel must be free for that: nobody has asked for it. */
  offerTab(tab: WorkspaceTab, hasFocus: boolean): void {
    if (!this.#isFolded && !this.#isInUse(hasFocus)) return this.openTab(tab, true);
    const { active } = this.state.get();
    const offered = withTab(this.state.get(), tab, true);
    this.state.set({ ...offered, active: active || offered.active });
  }

  /** Opens a page that a run has opened, unless the panel is in use. */
  offerPage(url: string, hasFocus: boolean): void {
    if (this.#isFolded || this.#isInUse(hasFocus)) return;
    this.browse(url);
    this.#hasOwnPage = false;
  }

  readonly findTab = (path: string) => this.state.get().tabs.find((tab) => tab.path === path);

  activate(path: string): void {
    this.#change({ active: path, visible: true });
  }

  readonly toggle = (): void => {
    this.#mayOpenTeam = false;
    this.#isFolded = this.state.get().visible;
    this.#change({ visible: !this.#isFolded });
  };

  get isUnused(): boolean {
    const { visible, tabs } = this.state.get();
    return !visible && tabs.length === 0;
  }

  readonly showTeam = (): void => this.openTab({ path: TEAM_TAB });

  readonly showAccounts = (): void => this.openTab({ path: ACCOUNTS_TAB });

  readonly openAgent = (agent: string): void => this.openTab({ path: `:agent/${agent}`, agent });

  /** Shows the team when the running turn has started, or failed to start, a new sub-agent. */
  noticeJobs({ attempts, turn }: DelegationParse, running: boolean): void {
    if (!this.#mayOpenTeam) return;
    const begun = [...attempts.values()].filter(({ id, state }) => id || state === '已失败');
    const hasNew = begun.some((job) => job.turn === turn && !this.#seenJobs.has(job.request));
    for (const { request } of begun) this.#seenJobs.add(request);
    if (!hasNew || !running) return;
    this.#mayOpenTeam = false;
    if (this.isUnused) this.showTeam();
  }

  readonly previewFile = (file: File): void =>
    this.openTab({ path: `:picked/${crypto.randomUUID()}/${file.name}`, file });

  readonly review = (request?: string, path?: string): void => {
    this.#change({ reviewTarget: { request, path }, reviews: this.state.get().reviews + 1 });
    this.openTab({ path: REVIEW_TAB });
  };

  readonly browse = (url: string): void => {
    const doc = classifyCloudDocLink(url);
    if (doc) return this.openTab({ path: `:cloud/${doc.key}`, doc }, true);
    this.#hasOwnPage = true;
    this.#change({ browserTarget: { url } });
    this.openTab({ path: BROWSER_TAB });
  };

  /** The browser as it was left, or an empty one. */
  readonly showBrowser = (): void => {
    if (this.findTab(BROWSER_TAB)) this.activate(BROWSER_TAB);
    else this.browse('');
  };

  /** What a tab's body tells of itself. It counts at once, not from the next drawing on. */
  report(path: string, dirty: boolean, busy: boolean): void {
    const pinned = new Map(this.state.get().pinned);
    const last = pinned.get(path) ?? { dirty: false, busy: false };
    // A save may end after its tab has gone.
    if ((last.dirty === dirty && last.busy === busy) || !this.findTab(path)) return;
    if (dirty || busy) pinned.set(path, { dirty, busy });
    else pinned.delete(path);
    this.#change({ pinned });
  }

  /** A busy tab stays; a dirty one goes only when the user says so. */
  async closeTab(path: string): Promise<void> {
    this.#mayOpenTeam = false;
    const status = () => this.state.get().pinned.get(path);
    if (status()?.busy || this.#closing.has(path)) return;
    if (status()?.dirty) {
      this.#closing.add(path);
      const isConfirmed = await confirmClosing();
      this.#closing.delete(path);
      if (!isConfirmed || status()?.busy) return;
    }
    this.report(path, false, false);
    this.state.set(withoutTab(this.state.get(), path));
  }
}
