import type { ConnectorId } from '../../shared/connectorCatalog.ts';
import type { MessageImage } from './message.ts';
import type { ExtensionLoadResult } from './records/extensions.ts';
import type { ProviderDeviceCodeNotification } from './records/notifications.ts';
import type { Session } from './session/sessions.ts';

/** The window events by which the screens tell each other about sessions. */
export const appEvents = {
  SESSION_CREATED: 'session-created',
  SESSION_EXTENSIONS_LOADED: 'session-extensions-loaded',
  SESSION_DELETED: 'session-deleted',
  SESSION_RENAMED: 'session-renamed',
  SESSION_FORKED: 'session-forked',
  SESSION_STATUS_UPDATE: 'session-status-update',
  /** The agent has stored a question of this window and begins with its answer. */
  TURN_BEGUN: 'turn-begun',
  /** A turn has ended in this window, or the session has got another model or folder. */
  SESSION_CONTINUED: 'session-continued',
  /** Lists of sessions are out of date, and no other event tells by what. */
  SESSIONS_CHANGED: 'sessions-changed',
  ADD_ACTIVE_SESSION: 'add-active-session',
  CLEAR_INITIAL_MESSAGE: 'clear-initial-message',
  SCROLL_CHAT_TO_BOTTOM: 'scroll-chat-to-bottom',
  RESPONSE_STYLE_CHANGED: 'responseStyleChanged',
  SHOW_THINKING_CHANGED: 'showThinkingChanged',
  SHOW_PRICING_CHANGED: 'showPricingChanged',
  /** An extension reports a change of its own, such as a new local app. */
  PLATFORM_EVENT: 'platform-event',
  /** A provider waits for the user to type a code in the browser. */
  DEVICE_CODE: 'nimbrel:device-code',
  /** The balance, or the account that pays, is no longer what was last read. */
  BILLING_CHANGED: 'orvane-billing-changed',
  /** The roster of a team of digital employees was saved in this window. */
  TEAM_CHANGED: 'orvane-team-changed',
  /** The knowledge bases of a chat or a project were chosen in this window. */
  KNOWLEDGE_CHANGED: 'orvane-knowledge-changed',
  /** A request about a sub-agent's job, for the text box of its chat. */
  TEAM_RETRY: 'orvane-team-retry',
  /** A screen asks for the setup of a connector. */
  OPEN_CONNECTOR: 'orvane-open-connector',
  /** A connector was paused or resumed. */
  CONNECTOR_PREFERENCE_CHANGED: 'orvane-connector-preference-changed',
  /** An account of a channel was connected, removed or has expired. */
  CHANNEL_ACCOUNT_CHANGED: 'orvane-channel-account-changed',
  /** A chat is asked to show the panel of the accounts. */
  ACCOUNT_PANEL_OPEN: 'orvane-account-panel-open',
  /** A share with the phone was made, changed or revoked. */
  MOBILE_GRANTS_CHANGED: 'orvane-mobile-grants-changed',
  /** The service no longer lets this account see its conversations on the phone. */
  PHONE_ACCESS_EXPIRED: 'orvane-phone-access-expired',
  PHONE_THREAD_UPDATED: 'orvane-phone-thread-updated',
} as const;

/** A message on its way to a chat. */
export interface InitialMessage {
  /** The id of a message that is kept until it is sent. */
  readonly id?: string | undefined;
  readonly msg: string;
  readonly images: readonly MessageImage[];
  /** Somebody else may have written it, or a part of it. */
  readonly foreign?: true | undefined;
  /** The message follows those of a copied chat. */
  readonly isNext?: true | undefined;
}

export interface AppEventDetails {
  'session-created': { session?: Session; sidebarGroupId?: string } | undefined;
  /** `results` only when the agent has just started them. */
  'session-extensions-loaded': {
    sessionId: string;
    results?: readonly ExtensionLoadResult[] | null | undefined;
  };
  'session-deleted': { sessionId: string };
  'session-renamed': { sessionId: string; newName: string; userInitiated?: boolean };
  'session-forked': {
    newSessionId: string;
    shouldStartAgent: true;
    editedMessage: string;
    editedImages: readonly MessageImage[];
    foreign: true | undefined;
  };
  'session-status-update': {
    sessionId: string;
    /** `waiting`: nothing goes on before the user has answered. */
    streamState: 'idle' | 'loading' | 'streaming' | 'waiting' | 'error';
    messageCount: number;
    /** The latest turn has ended without its answer. */
    hasFailed?: boolean;
  };
  'turn-begun': { sessionId: string };
  /** `isCutOff`: another window has closed at its work. */
  'session-continued': { sessionId: string; isCutOff?: true | undefined };
  /**
   * `new`: another window made one, which need not be among the latest. `archive`: some were put away
   * or taken back. `latest`: one of the latest has a later time or another name.
   */
  'sessions-changed': 'new' | 'archive' | 'latest';
  'add-active-session': {
    sessionId: string;
    initialMessage?: InitialMessage | undefined;
    noAutoSubmit?: boolean;
  };
  'clear-initial-message': { sessionId: string };
  'scroll-chat-to-bottom': undefined;
  responseStyleChanged: undefined;
  showThinkingChanged: undefined;
  showPricingChanged: undefined;
  'platform-event': { readonly [key: string]: unknown; readonly sessionId: string };
  'nimbrel:device-code': ProviderDeviceCodeNotification;
  'orvane-billing-changed': undefined;
  'orvane-team-changed': undefined;
  'orvane-knowledge-changed': undefined;
  'orvane-team-retry': { sessionId: string; text: string };
  'orvane-open-connector': ConnectorId;
  'orvane-connector-preference-changed': undefined;
  'orvane-channel-account-changed': undefined;
  'orvane-account-panel-open': undefined;
  'orvane-mobile-grants-changed': undefined;
  'orvane-phone-access-expired': undefined;
  'orvane-phone-thread-updated': undefined;
}

type DetailArgument<Name extends keyof AppEventDetails> = undefined extends AppEventDetails[Name]
  ? [detail?: AppEventDetails[Name]]
  : [detail: AppEventDetails[Name]];

export function sendAppEvent<Name extends keyof AppEventDetails>(
  name: Name,
  ...[detail]: DetailArgument<Name>
): void {
  window.dispatchEvent(new CustomEvent(name, { detail: detail ?? undefined }));
}

export function listenAppEvent<Name extends keyof AppEventDetails>(
  name: Name,
  listener: (detail: AppEventDetails[Name]) => void,
): () => void {
  const receive = (event: Event) => {
    if (event instanceof CustomEvent) listener(event.detail ?? undefined);
  };
  window.addEventListener(name, receive);
  return () => window.removeEventListener(name, receive);
}
