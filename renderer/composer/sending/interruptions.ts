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

/** Chinese words to halt the agent. Behind a blank more follows: "取消 Tom 的会议" is a task. */
const CHINESE =
  /^(?:请|快|先)?(停+|停下来?|停止|暂停|等等|等一?下|取消|算了|不用了|别[做写改弄]了)(?:一下|吧)*(?=[,!.。~]|$)/;

const SHORT_TEXT = 20;

/** Whoever writes "add a cancel button" or "don't stop" does not want to halt anything. */
const MEANS_SOMETHING_ELSE = /^(?:an?|the|not|never|don['’]?t)$/;

/** The phrase by which a message means "halt", if it does. */
export function matchInterruption(message: string): string | undefined {
  const text = message.normalize('NFKC').trim().toLowerCase();
  const whole = phrases.find(({ phrase }) => text === phrase);
  if (whole) return whole.phrase;
  const opening = phrases.find(
    ({ phrase }) => /^[ ,!]/.test(text.slice(phrase.length)) && text.startsWith(phrase),
  );
  if (opening) return opening.phrase;
  const chinese = CHINESE.exec(text);
  if (chinese) return chinese[1];
  // An English word in a Chinese sentence is the name of something: "加一个 cancel 按钮".
  if (text.length > SHORT_TEXT || /\p{Script=Han}/u.test(text)) return undefined;
  const words = text.split(/[\s,!?;]+|[.~]+(?:\s|$)/);
  return phrases.find(
    ({ phrase, priority }) =>
      priority === 'high' &&
      words.some(
        (word, place) => word === phrase && !MEANS_SOMETHING_ELSE.test(words[place - 1] ?? ''),
      ),
  )?.phrase;
}
