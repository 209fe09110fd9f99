import type { ReactNode } from 'react';
import {
  type ConnectorStatus,
  useConnectorStatus,
} from '../../channels/connectors/connectorStatus.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { isSorvelSession } from '../../channels/sorvel/sorvelSessions.ts';
import { summarizeConnectors } from './connectorSummary.tsx';
import type { ExtensionDraft } from './extensionDraft.ts';
import { ExtensionSelectorSwitch } from './ExtensionSelectorSwitch.tsx';

export interface ToolSwitchesHost {
  /** Null for a chat that does not exist yet. */
  readonly sessionId: string | null;
  /** Only the composer on the screen asks for the state of the connectors. */
  readonly isActive: boolean;
  /** The chat is for questions only. */
  readonly ask: boolean;
  /** Given by a host that knows the state already. */
  readonly currentConnectorStatus?: ConnectorStatus | undefined;
  readonly nextChatExtensionDraft?: ExtensionDraft | undefined;
  readonly onNextChatExtensionDraftChange?: ((draft: ExtensionDraft) => void) | undefined;
}

interface ToolSwitches {
  readonly connectorSummary?: ReturnType<typeof summarizeConnectors>;
  readonly tools?: ReactNode;
  readonly connectors: ReactNode;
}

/** What the composer's menu offers of the agent's tools and connectors. */
export function useToolSwitches({
  isActive,
  ask,
  currentConnectorStatus: given,
  ...chat
}: ToolSwitchesHost): ToolSwitches {
  const { extensionsList } = useConfig();
  const { sessionId, nextChatExtensionDraft: draft } = chat;
  // A chat of the Sorvel app has the tools of its app, and no others.
  const isFixed = sessionId === null ? !draft : isSorvelSession(sessionId);
  const own = useConnectorStatus(isActive && !ask && !given && !isFixed);
  const status = given ?? own;
  if (ask) {
    const text = '仅问答模式下无法使用连接器。';
    return { connectors: <p className="px-2 py-1.5 text-xs text-text-secondary">{text}</p> };
  }
  if (isFixed) return { connectors: null };
  return {
    connectorSummary: summarizeConnectors(status, extensionsList),
    tools: <ExtensionSelectorSwitch toolPicker {...chat} />,
    connectors: <ExtensionSelectorSwitch connectorStatus={status} {...chat} />,
  };
}
