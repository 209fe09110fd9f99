import { z } from 'zod';

export interface Classifier {
  endpoint: string;
  token: string | undefined;
}

const ANSWER_LIMIT_MS = 10_000;
/** Such models read only the start of a longer text. */
const PIECE_LENGTH = 1_500;
const OVERLAP = 200;
const MOST_PIECES = 32;

const labels = z.array(z.object({ label: z.string(), score: z.number().min(0).max(1) })).min(1);
/** The usual answer of a text classification service: labels with scores, for each input or one. */
const answer = z.union([labels, z.tuple([labels]).transform(([first]) => first)]);
const HARMLESS = /^(safe|benign|legit|label_0)$/i;

async function classifyPiece(
  { endpoint, token }: Classifier,
  inputs: string,
  signal: AbortSignal,
): Promise<number> {
  const response = await fetch(endpoint, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      ...(token && { Authorization: `Bearer ${token}` }),
    },
    body: JSON.stringify({ inputs }),
    redirect: 'error',
    signal: AbortSignal.any([signal, AbortSignal.timeout(ANSWER_LIMIT_MS)]),
  }).catch(() => {
    // The system's own words may quote the address or the token.
    throw new Error('无法连接');
  });
  const scored = answer.safeParse(await response.json().catch(() => undefined));
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  if (!scored.success) throw new Error('回答的格式无法识别');
  const harmless = scored.data.find(({ label }) => HARMLESS.test(label));
  return harmless ? 1 - harmless.score : Math.max(...scored.data.map(({ score }) => score));
}

/** A very long text is read only at its start and its end. */
function piecesOf(text: string): string[] {
  const pieces: string[] = [];
  for (let at = 0; at === 0 || at + OVERLAP < text.length; at += PIECE_LENGTH - OVERLAP) {
    pieces.push(text.slice(at, at + PIECE_LENGTH).toWellFormed());
  }
  if (pieces.length <= MOST_PIECES) return pieces;
  return [...pieces.slice(0, MOST_PIECES / 2), ...pieces.slice(-MOST_PIECES / 2)];
}

/** How likely the service finds it that `text` is an attack, from 0 to 1. */
export async function classify(
  classifier: Classifier,
  text: string,
  signal: AbortSignal,
): Promise<number> {
  const scores = piecesOf(text).map((piece) => classifyPiece(classifier, piece, signal));
  return Math.max(...(await Promise.all(scores)));
}
