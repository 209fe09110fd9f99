import {
  changeMemories,
  mergeMemories,
} from '../../../agent-server/extensions/memory/memoryFiles.ts';
import type { MemoryScope } from '../../../shared/account.ts';
import { SerialQueue } from '../../lib/serialQueue.ts';
import type { MemoryCandidate } from './candidates.ts';
import {
  loadProgress,
  type MemoryProgress,
  saveProgress,
  shouldExtractMemory,
  withAttempt,
  withFailure,
} from './progress.ts';

interface ExtractionRequest {
  sessionId: string;
  userMessageCount: number;
  lastUserMessage: string;
  progressFile: string;
  /** Memories of a scope without a folder are dropped. */
  folders: Record<MemoryScope, string | undefined>;
  extract: () => Promise<MemoryCandidate[]>;
  /** Throws once the talk is no longer that of the signed-in account. */
  assertActive: () => void;
}

interface Outcome {
  /** The model was asked. */
  attempted: boolean;
  saved: number;
}

const notAttempted: Outcome = { attempted: false, saved: 0 };

/** All windows share the progress file, so only one extraction runs at a time. */
const extractions = new SerialQueue();
let runningSession: string | undefined;

async function extractAndSave({ extract, folders, assertActive }: ExtractionRequest) {
  const candidates = await extract();
  return changeMemories(async () => {
    assertActive();
    let saved = 0;
    for (const [scope, folder] of Object.entries(folders)) {
      const memories = candidates.filter((candidate) => candidate.scope === scope);
      if (folder !== undefined) saved += await mergeMemories(folder, memories);
    }
    return saved;
  });
}

async function extractWhenDue(request: ExtractionRequest): Promise<Outcome> {
  const { sessionId, userMessageCount, lastUserMessage, progressFile } = request;
  const sessions = await loadProgress(progressFile);
  const before = sessions.get(sessionId);
  if (!shouldExtractMemory(before, userMessageCount, lastUserMessage, Date.now())) {
    return notAttempted;
  }
  const record = (entry: MemoryProgress) =>
    saveProgress(progressFile, sessions.set(sessionId, entry));
  request.assertActive();
  // Noted before the model is asked: an attempt counts also when the program ends during it.
  const attempt = withAttempt(before, Date.now());
  await record(attempt);
  const saved = await extractAndSave(request).catch(async (error: unknown) => {
    await record(withFailure(attempt));
    throw error;
  });
  await record({ ...attempt, processedUsers: userMessageCount });
  return { attempted: true, saved };
}

/** Adds what a conversation showed to the memories, unless it is too soon or too little is new. */
export async function autoExtractMemory(request: ExtractionRequest): Promise<Outcome> {
  if (runningSession === request.sessionId) return notAttempted;
  return extractions.add(() => {
    runningSession = request.sessionId;
    return extractWhenDue(request).finally(() => (runningSession = undefined));
  });
}
