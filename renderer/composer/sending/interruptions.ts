/** What people write to halt the agent; `high` also counts inside a short text. */
const interruptionKeywords = [
  ['high', ['stop', 'halt', 'cease', 'quit', 'end', 'abort', 'cancel']],
  ['high', ['wait', 'hold', 'pause', 'hold on', 'wait up', 'hold up']],
  ['medium', ['no', 'nope', 'nah', 'wrong', 'incorrect', 'not right']],
  ['medium', ['actually', 'instead', 'rather', 'better idea', 'change of plans']],
  ['medium', ['nevermind', 'never mind', 'forget it', 'ignore that', 'disregard']],
] as const;

const phrases = interruptionKeywords.flatMap(([priority, variations]) =>
  variations.map((phrase) => ({ phrase, priority })),
);

const SHORT_TEXT = 20;

/** The phrase by which a message means "halt", if it does. */
export function matchInterruption(message: string): string | undefined {
  const text = message.trim().toLowerCase();
  const whole = phrases.find(({ phrase }) => text === phrase);
  if (whole) return whole.phrase;
  const opening = phrases.find(
    ({ phrase }) => /^[ ,]/.test(text.slice(phrase.length)) && text.startsWith(phrase),
  );
  if (opening) return opening.phrase;
  if (text.length > SHORT_TEXT) return undefined;
  const inside = phrases.find(({ phrase }) => text.includes(phrase));
  return inside?.priority === 'high' ? inside.phrase : undefined;
}
