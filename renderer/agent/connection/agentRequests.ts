/*
 * Routes what the agent sends over ACP to the parts of the app that deal with it. Questions go to
 * the decision and recipe handlers, session updates to the chat store, and renames, device codes
 * and platform events go out as app events. Platform events come back in through
 * listenPlatformEvents, which has to be called for app windows to follow the agent. The voice
 * listeners and the hand-over function are module state, shared by the handlers of every
 * connection.
 */
import type { SessionNotification } from '@agentclientprotocol/sdk';
import type { AcpClientHandlers } from './acpClient.ts';
import { toolNotificationFromUpdate } from '../agentMeta.ts';
import type { AppEventDetails } from '../appEvents.ts';
import { appEvents, listenAppEvent, sendAppEvent } from '../appEvents.ts';
import { listApps } from '../extensions/apps.ts';
import { desktopBridge } from '../bridge.ts';
import { acpChatSessionActions, acpChatSessionStore } from '../conversation/chatSessionStore.ts';
import { handleElicitationRequest } from '../decisions/elicitations.ts';
import { handlePermissionRequest } from '../decisions/permissions.ts';
import { handleRecipeParamsRequest } from '../recipes/recipeParams.ts';
import type { LiveVoiceEndedUpdate, NimbrelSessionNotification } from '../records/notifications.ts';
import { scheduledRuns } from '../session/scheduledRuns.ts';

export interface LiveVoiceEnded {
  readonly sessionId: string;
  readonly update: LiveVoiceEndedUpdate;
}

const liveVoiceListeners = new Set<(ended: LiveVoiceEnded) => void>();

/**
 * Listeners sit in a Set, so adding the same function twice registers it once, and the first
 * returned function that is called removes it.
 */
export function subscribeLiveVoiceEnded(listener: (ended: LiveVoiceEnded) => void): () => void {
  liveVoiceListeners.add(listener);
  return () => liveVoiceListeners.delete(listener);
}

type DescribeForMember = (sessionId: string, task: string, signal: AbortSignal) => Promise<string>;

let describeForMember: DescribeForMember = async () => '';

/** Says who knows what a member of a chat's team needs beside its task. */
export function serveHandOvers(describe: DescribeForMember): void {
  describeForMember = describe;
}

export function createAcpClientHandlers(isManagedBackend: boolean): AcpClientHandlers {
  return {
    requestPermission: handlePermissionRequest,
    createElicitation: (params, signal) =>
      handleElicitationRequest(params, isManagedBackend, signal),
    unstable_sessionRecipeRequestParams: handleRecipeParamsRequest,
    // describeForMember is read at each request, so a function given to serveHandOvers after these
    // handlers were created is still used.
    unstable_sessionHandOver: async ({ sessionId, task }, signal) => ({
      context: await describeForMember(sessionId, task, signal),
    }),
    sessionUpdate: handleSessionUpdate,
    unstable_sessionUpdate: handleNimbrelSessionUpdate,
    unstable_providerDeviceCode: (params) => sendAppEvent(appEvents.DEVICE_CODE, params),
    unstable_scheduledRuns: ({ sessionIds }) => scheduledRuns.set(new Set(sessionIds)),
  };
}

function handleSessionUpdate(params: SessionNotification): void {
  const { sessionId, update } = params;
  if (update.sessionUpdate === 'session_info_update') {
    // Read before the update is applied, because applying it can write the new name into the
    // session and the comparison would then find no change. With "Trip" stored, a title "Rome" is
    // told and another "Trip" is not.
    const oldName = acpChatSessionStore.getSnapshot(sessionId)?.session?.name ?? '';
    acpChatSessionActions.applyAcpSessionNotification(params);
    const newName = update.title;
    if (newName && newName !== oldName) {
      sendAppEvent(appEvents.SESSION_RENAMED, { sessionId, newName });
    }
    return;
  }
  acpChatSessionActions.applyAcpSessionNotification(params);
  // An update without a status counts as running too; only "completed" and "failed" are left out.
  // This keeps the final update of a tool call from launching or closing a window again.
  const isRunning =
    update.sessionUpdate === 'tool_call_update' &&
    update.status !== 'completed' &&
    update.status !== 'failed';
  if (!isRunning) return;
  const message = toolNotificationFromUpdate(update)?.message;
  if (message?.method === 'platform_event') {
    // sessionId comes last in the spread, so the session of the notification wins over one inside
    // the params.
    sendAppEvent(appEvents.PLATFORM_EVENT, { ...message.params, sessionId });
  }
}

function handleNimbrelSessionUpdate(params: NimbrelSessionNotification): void {
  const { sessionId, update } = params;
  // The end of a voice talk goes to its listeners alone and never reaches the store, so it leaves
  // no trace in the chat.
  if (update.sessionUpdate !== 'live_voice_interaction_ended') {
    acpChatSessionActions.applyAcpNimbrelSessionNotification(params);
    return;
  }
  for (const listener of liveVoiceListeners) listener({ sessionId, update });
}

type PlatformEvent = AppEventDetails['platform-event'];

/** Keeps the windows of local apps in step with the agent; returns the function that ends it. */
export function listenPlatformEvents(): () => void {
  return listenAppEvent(appEvents.PLATFORM_EVENT, (event) => {
    if (event['extension'] !== 'apps') return;
    // Nobody awaits the handler, so a failing listApps has to be caught here. Failures of the
    // window calls are already logged in attempt.
    handleAppsEvent(event).catch((error: unknown) => {
      console.error('Platform event handler failed for apps:', error);
    });
  });
}

async function handleAppsEvent(event: PlatformEvent): Promise<void> {
  const { sessionId, extension, event_type: type, app_name: name } = event;
  if (!sessionId) {
    console.warn('No sessionId in apps platform event, skipping');
    return;
  }
  // Both name and extension must match: "clock" with mcpServers ["apps"] is found for an event of
  // "apps", while an app without mcpServers is not. If nothing matches, create and update do
  // nothing.
  const app = (await listApps(sessionId)).find(
    ({ name: known, mcpServers }) => known === name && mcpServers?.includes(String(extension)),
  );
  switch (type) {
    case 'app_created':
      if (app) await attempt('launch newly created app', desktopBridge.launchApp(app));
      break;
    case 'app_updated':
      if (app) await attempt('refresh updated app', desktopBridge.refreshApp(app));
      break;
    case 'app_deleted':
      // The list may already be without it.
      if (typeof name === 'string' && name) {
        await attempt('close deleted app', desktopBridge.closeApp(name));
      }
      break;
    default:
      console.warn(`Unknown apps event type: ${String(type)}`);
  }
}

/**
 * Takes work that has already started and resolves even if it fails, after logging what was tried.
 */
async function attempt(what: string, work: Promise<void>): Promise<void> {
  try {
    await work;
  } catch (error) {
    console.error(`Failed to ${what}:`, error);
  }
}
