export interface EarlierInput {
  readonly text: string;
  /** Somebody else may have written it, or a part of it. */
  readonly isForeign: boolean;
}

/** Where the user is among earlier inputs. */
export interface Browsing {
  /** First come the session's own inputs, then those of all sessions. */
  readonly list: 'session' | 'everywhere';
  readonly index: number;
  /** The draft that comes back at the end. */
  readonly saved: EarlierInput;
}

export interface EarlierInputs {
  /** Both lists have the newest first. */
  readonly session: readonly EarlierInput[];
  readonly everywhere: readonly EarlierInput[];
}

type Step = Omit<Browsing, 'saved'> | undefined;

function step(from: Browsing, isOlder: boolean, { session, everywhere }: EarlierInputs): Step {
  const { list, index } = from;
  const entries = list === 'session' ? session : everywhere;
  if (isOlder) {
    if (index < entries.length - 1) return { list, index: index + 1 };
    const canGoOn = list === 'session' && everywhere.length > 0;
    return canGoOn ? { list: 'everywhere', index: 0 } : { list, index };
  }
  if (index > 0) return { list, index: index - 1 };
  const canGoBack = list === 'everywhere' && index === 0 && session.length > 0;
  return canGoBack ? { list: 'session', index: session.length - 1 } : undefined;
}

/** One step back or forth; the input that the composer then shows. Nothing when there is no step. */
export function browseInputs(
  from: Browsing | undefined,
  isOlder: boolean,
  draft: EarlierInput,
  inputs: EarlierInputs,
): { browsing: Browsing | undefined; input: EarlierInput } | undefined {
  const list = inputs.session.length > 0 ? 'session' : 'everywhere';
  const start = from ?? { list, index: -1, saved: draft };
  const next = step(start, isOlder, inputs);
  if (!next) return from && { browsing: undefined, input: from.saved };
  if (next.index < 0 || (next.index === start.index && next.list === start.list)) return undefined;
  const input = inputs[next.list][next.index];
  return input && { browsing: { ...next, saved: start.saved }, input };
}
