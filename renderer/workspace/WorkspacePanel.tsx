/*
 * Lays out a chat with a side panel beside it and holds the one `Workspace` object that both
 * share. That object and callbacks bound to the chat's folder go down through contexts, so the
 * chat can open tabs without holding the panel. File clicks, offered pages and account requests
 * end in calls on the workspace, and its store then tells this component whether the panel is
 * visible, has tabs or shows the review. Effects tie the notice of unsaved edits and the account
 * event to the session, and undo both when the session changes or the chat unmounts.
 */
import {
  type HTMLAttributes,
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { appEvents, listenAppEvent } from '../agent/appEvents.ts';
import type { Message } from '../agent/message.ts';
import { pathKey } from '../agent/paths.ts';
import {
  consumeAccountPanelOpen,
  useAccountPanelInstalled,
} from '../channels/operations/operationsStore.ts';
import { atFirstUse } from '../lib/atFirstUse.tsx';
import { useStore } from '../lib/store.ts';
import { openChatContextMenu } from '../shell/files/chatContextMenu.ts';
import { ChatFileContext } from '../shell/files/chatFiles.ts';
import { useRoomForThirdColumn } from '../shell/navigation/NavigationContext.tsx';
import { noteUnsavedEdits } from '../shell/navigation/unsavedEdits.ts';
import { useSessionTeam } from '../team/sessionTeam.ts';
import { ChatBoundary } from './ChatBoundary.tsx';
import {
  DelegationContext,
  type DelegationViews,
  TeamContext,
  useDelegations,
} from './delegation.ts';
import { REVIEW_TAB } from './tabs/workspaceTabs.ts';
import { useAutoBrowsePreview } from './web/useAutoBrowsePreview.ts';
import { Workspace } from './workspace.ts';
import { MarkdownContext, type MarkdownView, WorkspaceContext } from './workspaceContext.ts';

/**
 * The import sits inside the function, so the panel's module is not pulled in together with the
 * chat.
 */
const SidePanel = atFirstUse(async () => (await import('./SidePanel.tsx')).SidePanel);

/**
 * One shared array, so the panel gets the same `messages` identity at each render while no review
 * is shown; a fresh `[]` would look like a changed prop.
 */
const NO_MESSAGES: readonly Message[] = [];

/** The picture of the file at `path` that the clicked turn shows. */
function findImageInTurn({ target }: MouseEvent, root: string, path: string): string | undefined {
  // Only an element has `closest`. For a click outside an article `turn` is null, the list below
  // is empty and the result is undefined.
  const turn = target instanceof Element ? target.closest('article') : null;
  // Both sides are lowercased, so `Plot.PNG` in the text finds an image labelled `plot.png`.
  const key = pathKey(root, path).toLowerCase();
  return [...(turn?.querySelectorAll('img') ?? [])].find((image) => {
    const shown = image.closest<HTMLElement>('[data-chat-file]')?.dataset['chatFile'];
    // A `data:` source carries the picture's bytes in itself. An image with another source is
    // passed over even when its path matches, and the search goes on to the next.
    return shown && image.src.startsWith('data:') && pathKey(root, shown).toLowerCase() === key;
  })?.src;
}

/** Tells the window whether this chat holds edits. Returns the function that ends that. */
function followEdits({ state }: Workspace, sessionId: string): () => void {
  // Edits are measured by the size of `pinned`: above zero counts as unsaved. The listener runs at
  // store changes, not at the time of subscribing.
  const stop = state.subscribe(() => noteUnsavedEdits(sessionId, state.get().pinned.size > 0));
  return () => {
    // Unsubscribing comes first, so that no later store change can raise the notice again once it
    // is cleared for this session.
    stop();
    noteUnsavedEdits(sessionId, false);
  };
}

/** Shows the accounts when another screen asks for them beside this chat. */
function useAccountsOnRequest(workspace: Workspace, sessionId: string, hasComposer: boolean): void {
  const isOffered = useAccountPanelInstalled() && hasComposer;
  useEffect(() => {
    if (!isOffered) return;
    const look = () => {
      if (consumeAccountPanelOpen(sessionId)) workspace.showAccounts();
    };
    // Looks once at the start, because a request made before this effect ran sent its event when
    // nobody here was listening.
    look();
    return listenAppEvent(appEvents.ACCOUNT_PANEL_OPEN, look);
  }, [workspace, sessionId, isOffered]);
}

/**
 * Focus on the element itself counts as well, since a node contains itself. Before the ref is set
 * the answer is false.
 */
const hasFocus = ({ current }: RefObject<Element | null>) =>
  current?.contains(document.activeElement) === true;

interface WorkspacePanelProps {
  sessionId: string;
  /** The chat's folder; empty without one. */
  root: string;
  messages: readonly Message[];
  running: boolean;
  /** False while the window shows another chat or another screen. */
  isOnScreen: boolean;
  /** Absent, like `attach`, in a chat without a composer. It must keep its identity. */
  quote: ((text: string) => void) | undefined;
  attach: ((file: File) => void) | undefined;
  /** Makes chat and panel take dropped files. */
  dropSurface?: HTMLAttributes<HTMLElement>;
  Markdown: MarkdownView;
  delegationViews: DelegationViews;
  /** The chat. */
  children: ReactNode;
}

/** A chat, and beside it the tabs of what it made or points at. */
export function WorkspacePanel({
  sessionId,
  root,
  messages,
  running,
  isOnScreen,
  quote,
  attach,
  dropSurface,
  Markdown,
  delegationViews,
  children,
}: WorkspacePanelProps) {
  // The workspace lives as long as this component stays mounted; a new `sessionId` alone does not
  // replace it or its tabs.
  const [workspace] = useState(() => new Workspace());
  // On a change of session the cleanup runs first and clears the notice under the old id, then the
  // new id is followed.
  useEffect(() => followEdits(workspace, sessionId), [workspace, sessionId]);
  const visible = useStore(workspace.state, (state) => state.visible);
  useRoomForThirdColumn(visible && isOnScreen);
  // Keeps `SidePanel` mounted while the panel is hidden but still has tabs, so hiding it does not
  // throw away the state of its components.
  const hasTabs = useStore(workspace.state, ({ tabs }) => tabs.length > 0);
  const isReviewing = useStore(workspace.state, ({ active }) => active === REVIEW_TAB);
  const delegations = useDelegations(workspace, messages, running, quote !== undefined);
  const team = useSessionTeam(sessionId);
  useAccountsOnRequest(workspace, sessionId, quote !== undefined);
  const panel = useRef<HTMLDivElement>(null);
  // This object is a context value: a new one at each render would redraw its readers with every
  // message that arrives. It changes only with the workspace or the folder.
  const files = useMemo(() => {
    // These are called later without the workspace in front of them, so they must not rely on the
    // `this` of the call.
    const { browse, previewFile, review, toggle } = workspace;
    const open = (path: string, fallback?: string) => {
      if (path) workspace.openTab({ path, root, fallback });
    };
    // Focus is read at the moment of the offer, not at render, so the workspace learns whether the
    // user is in the panel just then.
    const openDocument = (path: string) => workspace.offerTab({ path, root }, hasFocus(panel));
    return { root, open, openDocument, browse, previewFile, review, toggle };
  }, [workspace, root]);
  const offerPage = useCallback(
    (url: string) => workspace.offerPage(url, hasFocus(panel)),
    [workspace],
  );
  useAutoBrowsePreview(messages, running, offerPage);

  // Given to the side panel as its `openDocument`. Unlike `files.openDocument`, which only offers
  // a tab and reports the focus, this opens the tab directly.
  const openAnew = useCallback(
    (path: string) => workspace.openTab({ path, root }, true),
    [workspace, root],
  );

  // Made anew at each render, so the menu gets the current `quote` and `attach`.
  function openMenu(event: MouseEvent) {
    void openChatContextMenu(event, {
      root,
      quote,
      attach,
      open: files.open,
      browse: files.browse,
      preview: files.previewFile,
      lookup: workspace.findTab,
      // The search through the turn runs only if the menu calls this, and starts from the element
      // that was clicked.
      fallback: (path) => findImageInTurn(event, root, path),
    });
  }

  // The panel's wrapper stays in the DOM and is merely `hidden`, so the `panel` ref works for
  // focus checks even with no `SidePanel` inside. `quote && team` leaves the team undefined in a
  // chat without a composer. `dropSurface` is spread last, so a prop of the same name in it
  // replaces the one written before it.
  return (
    <WorkspaceContext value={workspace}>
      <ChatFileContext value={files}>
        <DelegationContext value={delegations}>
          <TeamContext value={quote && team}>
            <div
              data-workspace
              className="flex h-full min-h-0"
              onContextMenu={openMenu}
              {...dropSurface}
            >
              <div className="min-w-0 flex-1">
                {/* The button that opens the panel goes with the chat. */}
                <ChatBoundary onFailure={() => visible || workspace.toggle()}>
                  {children}
                </ChatBoundary>
              </div>
              <div
                ref={panel}
                hidden={!visible}
                className="w-[clamp(424px,36%,640px)] max-w-1/2 shrink-0 pt-[47px]"
              >
                {(visible || hasTabs) && (
                  <MarkdownContext value={Markdown}>
                    <SidePanel
                      workspace={workspace}
                      root={root}
                      sessionId={sessionId}
                      delegationViews={delegationViews}
                      isShown={visible && isOnScreen}
                      // Only the review follows an answer as it arrives.
                      messages={isReviewing && visible && isOnScreen ? messages : NO_MESSAGES}
                      quote={quote}
                      openDocument={openAnew}
                    />
                  </MarkdownContext>
                )}
              </div>
            </div>
          </TeamContext>
        </DelegationContext>
      </ChatFileContext>
    </WorkspaceContext>
  );
}
