import { isCloudProvider } from '../../shared/cloudModels.ts';
import { ownWords } from '../../shared/ownWords.ts';
import { getErrorMessage } from '../agent/connection/agentErrors.ts';
import { desktopBridge } from '../agent/bridge.ts';
import { acpChatSessionStore } from '../agent/conversation/chatSessionStore.ts';
import { getConfiguredExtensions } from '../agent/extensions/extensions.ts';
import { getTextAndImages, type Message, startsTurn } from '../agent/message.ts';
import { typedMessageText, visibleMessageText } from '../team/messageSections.ts';

const LONGEST_ENTRY = 2_000;
const MAX_ENTRIES = 60;
const LATER_MS = 4_000;
/** Models that can tell what is worth remembering. */
const SUITABLE_MODEL = /^(?:gpt|claude|gemini|nemotron)[\w.-]*$/i;

interface TalkEntry {
  role: 'user' | 'assistant';
  text: string;
}

/**
 * The user's own words, and the answers to them. An answer may repeat what somebody else has written:
 * it counts only when nothing else was in the question.
 */
function talkOf(messages: readonly Message[]): TalkEntry[] {
  let isOwnQuestion = false;
  return messages
    .filter(({ metadata }) => metadata.userVisible)
    .flatMap((message) => {
      const { role, metadata } = message;
      const { textContent, imagePaths } = getTextAndImages(message);
      const whole = visibleMessageText(textContent);
      const text = role === 'user' ? ownWords(metadata, typedMessageText(textContent)) : whole;
      if (startsTurn(message)) {
        isOwnQuestion = !metadata.foreign && text === whole && imagePaths.length === 0;
      }
      const isLeftOut = text.trim() === '' || (role === 'assistant' && !isOwnQuestion);
      return isLeftOut ? [] : [{ role, text: text.slice(0, LONGEST_ENTRY) }];
    });
}

/** Asked anew each time: another window may have switched it off. */
async function isMemoryOn(): Promise<boolean> {
  const { extensions } = await getConfiguredExtensions();
  return extensions.some(({ name, enabled }) => name === 'memory' && enabled);
}

/** Lets the cloud note what a finished answer showed about the user. Nobody is told of it. */
export async function extractMemories(sessionId: string): Promise<void> {
  const snapshot = acpChatSessionStore.getSnapshot(sessionId);
  const session = snapshot?.session;
  const model = session?.model_config?.model_name ?? '';
  if (!SUITABLE_MODEL.test(model) || /image/i.test(model)) return;
  if (!session || !isCloudProvider(session.provider_name ?? '')) return;

  const entries = talkOf(snapshot.messages);
  const questions = entries.filter(({ role }) => role === 'user');
  try {
    if (!(await isMemoryOn())) return;
    const { attempted } = await desktopBridge.orvaneAutoExtractMemory(
      sessionId,
      entries.slice(-MAX_ENTRIES),
      model,
      questions.length,
      questions.at(-1)?.text ?? '',
      session.working_dir,
    );
    if (!attempted) return;
    // The account is read again when the window gets the focus; what was spent is booked later.
    window.dispatchEvent(new Event('focus'));
    setTimeout(() => window.dispatchEvent(new Event('focus')), LATER_MS);
  } catch (error) {
    const isUnpaid = /积分不足|quota/i.test(getErrorMessage(error));
    if (isUnpaid) console.warn('自动记忆提炼因积分不足而跳过');
    else console.warn('自动记忆提炼失败', error);
  }
}
