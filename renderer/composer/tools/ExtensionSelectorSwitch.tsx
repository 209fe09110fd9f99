/*
 * Picks the source behind the extension switches. With a session, it follows what that session has
 * loaded, and a switch enables or disables the extension there and then reads the list again.
 * Without one, it edits a draft owned by the caller and tells the user by toast what new chats
 * will have. Both ways feed the same selector, which sees only entries with an enabled flag and a
 * toggle that answers whether it worked.
 */
import { useEffect, useRef, useState } from 'react';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import type { ConnectorStatus } from '../../channels/connectors/connectorStatus.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { formatExtensionName } from '../../shell/config/extensionNames.ts';
import {
  disableExtensionWithToast,
  enableExtensionWithToast,
} from '../../shell/config/extensionSwitches.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { toastService } from '../../shell/toasts/toasts.ts';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { type ExtensionDraft, isInExtensionDraft, toggleExtensionDraft } from './extensionDraft.ts';
import { ExtensionSelector } from './ExtensionSelector.tsx';
import {
  followSessionExtensions,
  type MergedExtension,
  mergeSessionExtensions,
  type SessionExtensions,
} from './sessionExtensions.ts';

const texts = defineMessages({
  noExtensionsFound: {
    id: 'bottomMenuExtensionSelection.noExtensionsFound',
    defaultMessage: 'no extensions found',
  },
  noExtensionsAvailable: {
    id: 'bottomMenuExtensionSelection.noExtensionsAvailable',
    defaultMessage: 'no extensions available',
  },
  extensionUpdated: {
    id: 'bottomMenuExtensionSelection.extensionUpdated',
    defaultMessage: 'Extension Updated',
  },
  extensionWillBeEnabled: {
    id: 'bottomMenuExtensionSelection.extensionWillBeEnabled',
    defaultMessage: '{name} will be enabled in new chats',
  },
  extensionWillBeDisabled: {
    id: 'bottomMenuExtensionSelection.extensionWillBeDisabled',
    defaultMessage: '{name} will be disabled in new chats',
  },
});

interface SelectorProps {
  toolPicker?: boolean;
  connectorStatus?: ConnectorStatus;
}

type ExtensionSelectorSwitchProps = SelectorProps & {
  /** Null for a chat that does not exist yet. */
  sessionId: string | null;
  /**
   * Needed together with its change handler when there is no session; if either is missing,
   * nothing is rendered. With a session both are ignored.
   */
  nextChatExtensionDraft?: ExtensionDraft | undefined;
  onNextChatExtensionDraftChange?: ((draft: ExtensionDraft) => void) | undefined;
};

/** What the agent may use: in a chat at once, else in the chat that comes next. */
export function ExtensionSelectorSwitch({
  sessionId,
  nextChatExtensionDraft: draft,
  onNextChatExtensionDraftChange: onDraftChange,
  ...rest
}: ExtensionSelectorSwitchProps) {
  if (sessionId !== null) return <SessionExtensionSelector sessionId={sessionId} {...rest} />;
  if (!draft || !onDraftChange) return null;
  return <DraftExtensionSelector draft={draft} onDraftChange={onDraftChange} {...rest} />;
}

function useEmptyTexts() {
  const { formatMessage } = useIntl();
  return {
    emptyMessage: formatMessage(texts.noExtensionsAvailable),
    noResultsMessage: formatMessage(texts.noExtensionsFound),
  };
}

type DraftExtensionSelectorProps = SelectorProps & {
  draft: ExtensionDraft;
  onDraftChange: (draft: ExtensionDraft) => void;
};

function DraftExtensionSelector({ draft, onDraftChange, ...rest }: DraftExtensionSelectorProps) {
  const { formatMessage } = useIntl();
  const { extensionsList } = useConfig();
  const emptyTexts = useEmptyTexts();

  async function toggle(extension: ConfiguredExtension): Promise<boolean> {
    // Builds a new draft and leaves the old one alone. The toast must then be chosen from the new
    // one: an extension absent before is in it now and will be enabled.
    const next = toggleExtensionDraft(draft, extension);
    onDraftChange(next);
    const text = isInExtensionDraft(extension, next)
      ? texts.extensionWillBeEnabled
      : texts.extensionWillBeDisabled;
    toastService.success({
      title: formatMessage(texts.extensionUpdated),
      msg: formatMessage(text, { name: formatExtensionName(extension.name) }),
    });
    return true;
  }

  // The draft alone decides what shows as enabled here; the flag from the configuration is
  // overwritten.
  return (
    <ExtensionSelector
      extensions={extensionsList.map((extension) => ({
        ...extension,
        enabled: isInExtensionDraft(extension, draft),
      }))}
      onToggle={toggle}
      {...emptyTexts}
      {...rest}
    />
  );
}

function SessionExtensionSelector({ sessionId, ...rest }: SelectorProps & { sessionId: string }) {
  const { extensionsList } = useConfig();
  // The session is stored with its list, so that after a change of sessionId the old list is not
  // taken for the new chat's. Undefined means still loading, null means that reading failed.
  const [last, setLast] = useState<{ sessionId: string; loaded: SessionExtensions }>();
  // Lets toggle reach the load of the follower that the effect has started for the current
  // session.
  const follower = useRef<ReturnType<typeof followSessionExtensions>>(undefined);
  useEffect(() => {
    const show = (loaded: SessionExtensions) => setLast({ sessionId, loaded });
    const { stop } = (follower.current = followSessionExtensions(sessionId, show));
    // Ends the listening and also makes a pending answer stale, so that it cannot arrive after the
    // change of session.
    return stop;
  }, [sessionId]);
  const emptyTexts = useEmptyTexts();
  const loaded = last?.sessionId === sessionId ? last.loaded : undefined;
  // Stays null after a failed read and becomes undefined when the keys are ambiguous. Both lead to
  // the same error text below.
  const merged = loaded && mergeSessionExtensions(extensionsList, loaded);

  async function toggle(extension: MergedExtension): Promise<boolean> {
    const { name, extensionKey } = extension;
    try {
      // A key means that the session holds the extension, so the switch removes it by that key.
      // Without one the whole entry is passed on to be enabled.
      if (extensionKey !== undefined) {
        await disableExtensionWithToast(extensionKey, name, sessionId, true);
      } else await enableExtensionWithToast(extension, sessionId, true);
    } catch {
      // The toast has told it.
      return false;
    }
    // Waits for the new list before answering true, so that a connector sends its request only
    // after the session has been read again. A failed read does not reject: it shows the error
    // text instead.
    await follower.current?.load();
    return true;
  }

  // Compares with undefined, because null is an answer too and must reach the error below.
  if (loaded === undefined) {
    return <p className="px-2 py-1.5 text-xs text-text-tertiary">正在读取…</p>;
  }
  if (!merged) {
    return (
      <div className="px-2 py-1.5 text-xs">
        <ErrorLine text="无法读取当前对话的扩展，请重新打开此菜单。" />
      </div>
    );
  }
  return <ExtensionSelector extensions={merged} onToggle={toggle} {...emptyTexts} {...rest} />;
}
