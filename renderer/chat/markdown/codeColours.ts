import { flushSync } from 'react-dom';

export interface ColourQuestion {
  readonly language: string;
  readonly code: string;
}

export interface CodeColours extends ColourQuestion {
  /** `writeRuns` makes these; an unknown language has none. */
  readonly chunks: readonly string[];
}

interface Client {
  wanted: ColourQuestion;
  /** Only the newest is drawn: a hidden window has no frames, and its code may grow for long. */
  newest?: CodeColours | undefined;
  readonly show: (colours: CodeColours) => void;
}

const MAX_KEPT = 300;
const LONGEST_KEPT = 20_000;

/** Colours worked out before: a code block that is built anew has them at once. */
const kept = new Map<string, CodeColours>();
const waiting = new Set<Client>();
let inHand: { client: Client; question: ColourQuestion } | undefined;
let worker: Worker | undefined;
let hasFailed = false;

const keyOf = ({ language, code }: ColourQuestion) => `${language}\n${code}`;

export const knownColours = (question: ColourQuestion): CodeColours | undefined =>
  kept.get(keyOf(question));

function keep(colours: CodeColours): void {
  if (colours.code.length > LONGEST_KEPT) return;
  kept.set(keyOf(colours), colours);
  const [oldest] = kept.keys();
  if (kept.size > MAX_KEPT && oldest !== undefined) kept.delete(oldest);
}

/** What is drawn between two frames is laid out twice. */
function showWithFrame(client: Client, colours: CodeColours): void {
  const isDue = client.newest !== undefined;
  client.newest = colours;
  if (isDue) return;
  requestAnimationFrame(() => {
    const { newest } = client;
    client.newest = undefined;
    if (newest) flushSync(() => client.show(newest));
  });
}

/** A thread of its own: neither the grammars nor long code ever hold the window up. */
function startWorker(): Worker {
  const started = new Worker(new URL('codeColours.worker.ts', import.meta.url), { type: 'module' });
  started.addEventListener('message', ({ data }: MessageEvent<string[]>) => {
    const asked = inHand;
    inHand = undefined;
    if (asked) {
      const colours = { ...asked.question, chunks: data };
      keep(colours);
      showWithFrame(asked.client, colours);
    }
    askNext();
  });
  started.addEventListener('error', () => {
    // Code without colours can still be read.
    hasFailed = true;
    console.warn('The colours of code are not available.');
  });
  return started;
}

function askNext(): void {
  const [client] = waiting;
  if (!client || inHand || hasFailed) return;
  waiting.delete(client);
  inHand = { client, question: client.wanted };
  worker ??= startWorker();
  worker.postMessage(inHand.question);
}

/**
 * Works out the colours of one code block. While the code grows, a question that waits gives way to
 * the newer one; an answer that comes late still fits the beginning of the code.
 */
export function createColourClient(show: (colours: CodeColours) => void) {
  const client: Client = { wanted: { language: '', code: '' }, show };
  return {
    ask(question: ColourQuestion): void {
      client.wanted = question;
      waiting.add(client);
      askNext();
    },
    close: (): void => void waiting.delete(client),
  };
}
