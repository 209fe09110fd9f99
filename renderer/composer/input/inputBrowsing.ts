/** Where the user is among earlier inputs. */
export interface Browsing {
  /** First come the session's own inputs, then those of all sessions. */
  readonly list: 'session' | 'everywhere';
  readonly index: number;
  /** The draft that comes back at the end. */
  readonly saved: string;
}

export interface EarlierInputs {
  /** Both lists have the newest first. */
  readonly session: readonly string[];
  readonly everywhere: readonly string[];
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

/** One step back or forth; the text that the composer then shows. Nothing when there is no step. */
export function browseInputs(
  from: Browsing | undefined,
  isOlder: boolean,
  draft: string,
  inputs: EarlierInputs,
): { browsing: Browsing | undefined; text: string } | undefined {
  const list = inputs.session.length > 0 ? 'session' : 'everywhere';
  const start = from ?? { list, index: -1, saved: draft };
  const next = step(start, isOlder, inputs);
  if (!next) return from && { browsing: undefined, text: from.saved };
  if (next.index < 0 || (next.index === start.index && next.list === start.list)) return undefined;
  const text = inputs[next.list][next.index] ?? '';
  return { browsing: { ...next, saved: start.saved }, text };
}
