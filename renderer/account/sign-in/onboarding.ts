import { backendLostMessage } from '../../../shared/backendLost.ts';
import {
  chooseDefaultCloudModel,
  isCloudProvider,
  isRetiredCloudModel,
} from '../../../shared/cloudModels.ts';
import { getAgentAnswer, getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import {
  acpListProviderDetails,
  acpReadDefaults,
  acpSaveDefaults,
} from '../../agent/providers/providers.ts';
import {
  getFallbackModelAndProvider,
  refreshCurrentModelAndProvider,
} from '../../models/modelAndProvider.ts';
import { followOtherWindows } from '../../shell/config/otherWindows.ts';
import { type ConfiguredModel, forgetKeyLeftBehind, undoBrokenSignIn } from './cloudAccount.ts';

const ATTEMPTS = 4;
const ATTEMPT_STEP_MS = 1_000;
const LATE_AFTER_MS = 500;

export type GateState =
  | 'checking'
  | 'signed in'
  | 'signed out'
  /** The failure holds what the agent said, when it answered at all. */
  | { failure: string | undefined };

let early: Promise<boolean> | undefined;

/** Asks before the screen that waits for the answer is there. */
export function askAheadForAccount(): void {
  early = isReady();
  early.catch(() => undefined);
}

/** Whether the application can be shown, or somebody has to sign in first. */
export async function checkAccount(signal: AbortSignal): Promise<GateState> {
  let failure: string | undefined;
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    try {
      const answer = early ?? isReady();
      early = undefined;
      return (await answer) ? 'signed in' : 'signed out';
    } catch (error) {
      console.error(`Error checking provider (attempt ${attempt}/${ATTEMPTS}):`, error);
      failure = getAgentAnswer(error);
      // The core has tried often enough itself and leaves the next try to the user.
      const isLost = getErrorMessage(error, '').includes(backendLostMessage);
      if (signal.aborted || isLost || attempt === ATTEMPTS) break;
      await new Promise((resolve) => setTimeout(resolve, ATTEMPT_STEP_MS));
    }
  }
  return { failure };
}

async function isReady(): Promise<boolean> {
  // This is asked at the same time, but not waited for when there is no session.
  const undoing = undoBrokenSignIn();
  const reading = acpReadDefaults();
  for (const asked of [undoing, reading]) asked.catch(() => undefined);
  if (!(await desktopBridge.orvaneHasSession())) {
    void finishSignOut();
    return false;
  }
  const { providerId, modelId } = await reading;
  const isOwn = Boolean(providerId?.trim()) && !isCloudProvider(providerId ?? '');
  const wasBroken = await (isOwn ? Promise.race([undoing, untilLate()]) : undoing);
  // The user's own provider needs no word of a cloud that does not answer.
  if (wasBroken === 'late') void undoing.then((isBroken) => isBroken && desktopBridge.reloadApp());
  else if (wasBroken) return false;
  if (providerId?.trim()) {
    if (!isOwn && (!modelId || isRetiredCloudModel(modelId))) {
      await replaceRetiredModel(providerId);
    }
    return true;
  }
  const fallback = await getFallbackModelAndProvider();
  if (!fallback.provider.trim() || !fallback.model.trim()) return false;
  const stored = await acpReadDefaults();
  if (!stored.providerId?.trim() || !stored.modelId?.trim()) return false;
  await refreshCurrentModelAndProvider();
  return true;
}

/** The cloud has just been asked for a session, too: more time would not help. */
const untilLate = () =>
  new Promise<'late'>((resolve) => setTimeout(resolve, LATE_AFTER_MS, 'late'));

/** Every window sees to it that the key goes, since the one that signed out may not live to. */
export const followSignOuts = (): (() => void) =>
  desktopBridge.onAccessDefaultChanged(() => void finishSignOut());

/** Calls `enter` once another window has signed in; the returned function ends that. */
export function followSignIns(enter: () => void): () => void {
  const left = new AbortController();
  const stop = followOtherWindows('billing', async () => {
    const state = await checkAccount(left.signal);
    if (state === 'signed in' && !left.signal.aborted) enter();
  });
  return () => {
    left.abort();
    stop();
  };
}

async function finishSignOut(): Promise<void> {
  await forgetKeyLeftBehind().catch((error: unknown) =>
    console.error('Failed to remove the key of the account:', error),
  );
}

async function replaceRetiredModel(provider: string): Promise<void> {
  const models = await desktopBridge.orvaneGetChatModels().catch(() => null);
  const model = chooseDefaultCloudModel(models ?? []);
  if (!model) return;
  await acpSaveDefaults(provider, model);
  await refreshCurrentModelAndProvider();
}

/** Makes what the sign-in brought the model of new chats. */
export async function saveConfiguredModel({ provider, model }: ConfiguredModel): Promise<void> {
  const providers = await acpListProviderDetails();
  const known = providers.find(({ name }) => name === provider);
  await acpSaveDefaults(provider, model || (known?.metadata.default_model ?? ''));
  await refreshCurrentModelAndProvider();
}
