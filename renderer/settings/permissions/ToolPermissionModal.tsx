/*
 * Loads the tools that one extension has in the current chat session and lets the user pick a
 * permission level for each. The useTools hook yields a list, the name of an obstacle, or
 * undefined while loading, and ToolRows draws whichever it gets. Picks collect in a local map and
 * reach the agent in a single call on save; the dialog closes if that succeeds and otherwise stays
 * open with the picks intact.
 */
import { CircleAlert, MessageSquareOff, SlidersHorizontal } from 'lucide-react';
import { useEffect, useState } from 'react';
import { listTools, setToolPermissions } from '../../agent/extensions/tools.ts';
import type { ToolEntry, ToolPermissionLevel } from '../../agent/records/extensions.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { useChatContext } from '../../shell/navigation/ChatContext.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { Dialog, DialogContent, DialogFooter, DialogTitle } from '../../shell/ui/Dialog.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { SettingRow } from '../../shell/ui/SettingRow.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { useSaving } from '../useSaving.ts';
import {
  firstSentence,
  hasChangedLevel,
  type PickedLevels,
  takesLevel,
} from './permissionRules.ts';

/**
 * The first three keys are the permission levels themselves, because ToolRows looks up each
 * option's label by its level.
 */
const messages = defineMessages({
  always_allow: { id: 'permissionModal.alwaysAllow', defaultMessage: 'Always allow' },
  ask_before: { id: 'permissionModal.askBefore', defaultMessage: 'Ask before' },
  never_allow: { id: 'permissionModal.neverAllow', defaultMessage: 'Never allow' },
  noActiveSession: { id: 'permissionModal.noActiveSession', defaultMessage: 'No active session' },
  noActiveSessionDescription: {
    id: 'permissionModal.noActiveSessionDescription',
    defaultMessage:
      "Start a chat session first to configure tool permissions for this extension. Tool permissions are loaded from the active session's extensions.",
  },
  failedToLoadTools: {
    id: 'permissionModal.failedToLoadTools',
    defaultMessage: 'Failed to load tools',
  },
  failedToLoadToolsDescription: {
    id: 'permissionModal.failedToLoadToolsDescription',
    defaultMessage:
      'Could not load tools for this extension. The extension may not be loaded in the current session.',
  },
  noToolsAvailable: {
    id: 'permissionModal.noToolsAvailable',
    defaultMessage: 'No tools available for this extension.',
  },
  close: { id: 'permissionModal.close', defaultMessage: 'Close' },
  cancel: { id: 'permissionModal.cancel', defaultMessage: 'Cancel' },
  saveChanges: { id: 'permissionModal.saveChanges', defaultMessage: 'Save Changes' },
});

/**
 * Sets the order of the options in every tool's select.
 */
const levels = ['always_allow', 'ask_before', 'never_allow'] as const;

/**
 * The keys double as the failure values of Tools, so ToolRows can index this table directly with
 * the string it receives.
 */
const obstacles = {
  no_session: {
    icon: MessageSquareOff,
    title: messages.noActiveSession,
    text: messages.noActiveSessionDescription,
  },
  fetch_failed: {
    icon: CircleAlert,
    title: messages.failedToLoadTools,
    text: messages.failedToLoadToolsDescription,
  },
};

/** Undefined while they are loaded. */
type Tools = readonly ToolEntry[] | keyof typeof obstacles | undefined;

function useTools(extensionName: string): Tools {
  // Outside a chat provider the context is absent, and a new chat may have an empty id; both count
  // as having no session.
  const sessionId = useChatContext()?.chat.sessionId;
  const [tools, setTools] = useState<Tools>();
  useEffect(() => {
    if (!sessionId) return undefined;
    // Cleared when the session or extension changes or the dialog closes, so a late answer isn't
    // put into state it no longer belongs to.
    let isWanted = true;
    listTools(sessionId, extensionName).then(
      (listed) => isWanted && setTools(listed.filter(takesLevel)),
      (error: unknown) => {
        console.error('Error fetching tools:', error);
        // The error is logged in any case, but shown just when this request is still the current
        // one.
        if (isWanted) setTools('fetch_failed');
      },
    );
    return () => {
      isWanted = false;
    };
  }, [sessionId, extensionName]);
  // The missing session is worked out on each render and not stored, so it shows at once without a
  // spinner and takes precedence over anything loaded earlier.
  return sessionId ? tools : 'no_session';
}

interface ToolRowsProps {
  tools: Tools;
  picked: PickedLevels;
  onPick: (toolName: string, level: ToolPermissionLevel) => void;
}

function ToolRows({ tools, picked, onPick }: ToolRowsProps) {
  const { formatMessage } = useIntl();
  // Catches undefined alone, as an empty array is truthy. The checks run in this order so that
  // past the string check tools is known to be an array, and past the length check it has rows.
  if (!tools) return <Spinner className="mx-auto my-8 text-text-secondary" />;
  if (typeof tools === 'string') {
    const { icon, title, text } = obstacles[tools];
    return (
      <EmptyState icon={icon} title={formatMessage(title)}>
        {formatMessage(text)}
      </EmptyState>
    );
  }
  if (tools.length === 0) {
    return (
      <p className="py-8 text-center text-sm text-text-secondary">
        {formatMessage(messages.noToolsAvailable)}
      </p>
    );
  }
  const options = levels.map((value) => ({ value, label: formatMessage(messages[value]) }));
  // A pick from this dialog comes before the stored level, and null shows the placeholder. A tool
  // without a level thus reads "Ask before" although nothing is selected.
  return tools.map(({ name, description, permission }) => (
    <SettingRow
      key={name}
      label={<span className="wrap-anywhere">{name}</span>}
      description={firstSentence(description ?? '')}
      control={
        <Select
          aria-label={name}
          className="h-8 w-36 text-sm"
          options={options}
          // Without a stored level nothing is chosen yet, so that asking can be chosen too.
          value={picked.get(name) ?? permission ?? null}
          placeholder={formatMessage(messages.ask_before)}
          onValueChange={(level) => onPick(name, level)}
        />
      }
    />
  ));
}

interface ToolPermissionModalProps {
  extensionName: string;
  title: string;
  onClose: () => void;
}

/** The tools that an extension offers in the window's current chat, each with its level. */
export function ToolPermissionModal({ extensionName, title, onClose }: ToolPermissionModalProps) {
  const { formatMessage } = useIntl();
  const tools = useTools(extensionName);
  // Takes the promise of the save and answers whether it succeeded, so a rejected call doesn't
  // throw out of save.
  const keep = useSaving();
  // Replaced by a copy on each pick and never changed in place, since React compares state by
  // identity and would skip the render for the same map.
  const [picked, setPicked] = useState<PickedLevels>(new Map());
  // True for either obstacle, but not while loading. There is nothing to save then, so the save
  // button goes and the other one reads "Close" instead of "Cancel".
  const isHindered = typeof tools === 'string';

  async function save(): Promise<void> {
    // Sends every tool that was touched, even one set back to its stored level. A map keeps a
    // key's first position when it is set again, so the order is that of the first touch.
    const picks = Array.from(picked, ([toolName, permission]) => ({ toolName, permission }));
    if (await keep(setToolPermissions(picks))) onClose();
  }

  // While tools is undefined the save button is present but disabled, because an empty list can't
  // contain a changed level.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="flex max-h-[min(640px,100vh-2rem)] flex-col sm:max-w-[560px]">
        <DialogTitle className="flex items-center gap-2">
          <SlidersHorizontal aria-hidden className="size-4 shrink-0" strokeWidth={1.75} />
          <span className="truncate">{title}</span>
        </DialogTitle>
        <div className="-mx-3 overflow-y-auto px-3" aria-busy={!tools}>
          <ToolRows
            tools={tools}
            picked={picked}
            onPick={(toolName, level) => setPicked(new Map(picked).set(toolName, level))}
          />
        </div>
        <DialogFooter>
          <Button variant="outline" onClick={onClose}>
            {formatMessage(isHindered ? messages.close : messages.cancel)}
          </Button>
          {!isHindered && (
            <Button disabled={!hasChangedLevel(tools ?? [], picked)} onClick={() => void save()}>
              {formatMessage(messages.saveChanges)}
            </Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
