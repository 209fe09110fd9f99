/** The program of an engine's process: it loads an engine when a job first needs it. */
import { messageOf } from '../contracts.ts';

export interface JobContext<Event> {
  /** Aborted when nobody waits for the answer any more. */
  signal: AbortSignal;
  /** Sends a part of the answer ahead. */
  emit: (event: Event) => void;
}

type Job = (params: never, context: JobContext<unknown>) => Promise<unknown>;

/** Each entry loads its job, and with it only the engine that this job needs. */
const jobs = {
  answer: async () => (await import('./language/answer.ts')).answer,
  listTemplates: async () => (await import('./language/loadModel.ts')).listTemplates,
  transcribe: async () => (await import('./speech/transcribe.ts')).transcribe,
};

export type EngineJobs = {
  [Name in keyof typeof jobs]: Awaited<ReturnType<(typeof jobs)[Name]>>;
};

/** What goes to an engine's process: a job, or the end of the wish for its answer. */
export type EngineRequest =
  | { id: number; name: keyof EngineJobs; params: unknown }
  | { id: number; cancelled: true };

export type EngineAnswer = { id: number } & (
  | { event: unknown }
  | { result: unknown }
  | { error: string }
);

export function runEngine(): void {
  const running = new Map<number, AbortController>();
  const answer = (message: EngineAnswer) => process.connected && process.send?.(message);

  async function run(id: number, name: keyof EngineJobs, params: unknown): Promise<void> {
    const controller = new AbortController();
    running.set(id, controller);
    const context = { signal: controller.signal, emit: (event: unknown) => answer({ id, event }) };
    try {
      const job: Job = await jobs[name]();
      answer({ id, result: await job(params as never, context) });
    } catch (error) {
      answer({ id, error: messageOf(error) });
    } finally {
      running.delete(id);
    }
  }

  // The engine's memory must not outlive the server that uses it.
  process.on('disconnect', () => process.exit());
  process.on('message', (request: EngineRequest) => {
    if ('cancelled' in request) running.get(request.id)?.abort();
    else void run(request.id, request.name, request.params);
  });
}
