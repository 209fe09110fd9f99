/*
 * Follows a run by asking for its status over and over, each time with the cursor reached so far,
 * and appends what was written to the stream in the view. `lookAtRun` makes one such request and
 * answers with a pause; `followPhoneRun` makes a loop of it that rests while the page is hidden.
 */
import { PhoneChatError, statusOf } from './phoneChat.ts';
import type { PhoneConversationModel } from './phoneConversation.ts';
import { applyPhoneStreamDelta, isRunning } from './phoneMessages.ts';

const RUN_WAIT_MS = 2_500;
const QUEUED_PAUSE_MS = 500;
const RUNNING_PAUSE_MS = 100;
const FALLBACK_PAUSE_MS = 2_200;

/** One look at a run; answers how long to wait for the next one. */
async function lookAtRun(model: PhoneConversationModel, runId: string): Promise<number> {
  const { stream } = model.view.get();
  // The stream of another run is not continued: text and cursor begin at nothing.
  const held = stream?.runId === runId ? stream : { runId, text: '', cursor: 0 };
  const run = await model.readRun(runId, { after: held.cursor, waitMs: RUN_WAIT_MS });
  if (model.view.get().conversation?.activeRunId !== runId) return 0;
  if (!isRunning(run)) {
    // After `done` the text stays in the view while the finished message is read; any other end
    // removes it.
    model.show({ run, ...(run.status !== 'done' && { stream: undefined }) });
    await model.load('refresh');
    return FALLBACK_PAUSE_MS;
  }
  model.show({ run, stream: applyPhoneStreamDelta(held, run) });
  if (run.status === 'queued') return QUEUED_PAUSE_MS;
  // A stream is asked again after 100 ms. Without one, polling the conversation stands in, at a
  // pause of 2 200 ms.
  if (run.stream) return RUNNING_PAUSE_MS;
  await model.load('poll');
  return FALLBACK_PAUSE_MS;
}

/** Follows the active run until the returned function is called. */
export function followPhoneRun(model: PhoneConversationModel, runId: string): () => void {
  let timer: ReturnType<typeof setTimeout>;
  let isStopped = false;
  let isLooking = false;
  async function look(): Promise<void> {
    clearTimeout(timer);
    // No timer is set while the page is hidden; the listeners below set the loop going again.
    if (isStopped || isLooking || document.hidden) return;
    isLooking = true;
    let pauseMs = FALLBACK_PAUSE_MS;
    try {
      pauseMs = await lookAtRun(model, runId);
    } catch (error) {
      const status = statusOf(error);
      if (isStopped) return;
      // Passed on as a 403, because handleError would only show a notice for a 409 and keep the
      // conversation.
      if (status === 409) model.handleError(new PhoneChatError('当前空间已变化。', 403));
      else if ([401, 403, 404].includes(status)) model.handleError(error);
      else await model.load('poll');
    } finally {
      isLooking = false;
    }
    if (!isStopped) timer = setTimeout(() => void look(), pauseMs);
  }
  const resume = () => void look();
  window.addEventListener('focus', resume);
  document.addEventListener('visibilitychange', resume);
  void look();
  return () => {
    isStopped = true;
    clearTimeout(timer);
    window.removeEventListener('focus', resume);
    document.removeEventListener('visibilitychange', resume);
  };
}
