/*
 * Checks that SpokenTexts hands texts over in the order of speaking, tells a run of failures once
 * and lets the user go on without a slow service. speak() adds all words at once with requests
 * that stay open, so each test decides through answer() and refuse() in which order they end.
 * Texts and errors land in the same list, which shows their order too.
 */
import { expect, test } from 'vitest';
import { SpokenTexts } from './spokenTexts.ts';

/** Speaks words whose answers the test gives, and lists what reaches the text box. */
function speak(words: readonly string[]) {
  const handedOver: string[] = [];
  const spoken = new SpokenTexts({
    take: (text, isHeld) => handedOver.push(isHeld ? `${text} (held)` : text),
    tellFailure: (error) => handedOver.push(String(error)),
  });
  const answers = words.map(() => Promise.withResolvers<string>());
  answers.forEach(({ promise }) => void spoken.add(new Float32Array(), () => promise));
  // A timer runs only after the promise callbacks already queued, so the handing over has gone as
  // far as it can before a test looks.
  const settle = () => new Promise((resolve) => setTimeout(resolve));
  return {
    spoken,
    handedOver,
    answer: async (...order: number[]) => {
      for (const at of order) answers[at]!.resolve(words[at]!);
      await settle();
    },
    refuse: async (...order: number[]) => {
      for (const at of order) answers[at]!.reject('no service');
      await settle();
    },
    retry: () => spoken.retry(async () => 'again'),
  };
}

test('texts arrive as they were spoken, however their answers overtake each other', async () => {
  const { spoken, handedOver, answer } = speak(['one', 'two', '', 'submit']);
  // "submit" and "two" are known now, but "one" still stands first and holds both back.
  await answer(3, 1);
  expect([handedOver, spoken.state.get().isPending]).toEqual([[], true]);
  // The empty third text leaves the queue without reaching take(), so four utterances give three
  // entries.
  await answer(0, 2);
  expect([handedOver, spoken.state.get().isPending]).toEqual([['one', 'two', 'submit'], false]);
});

test('a failure is told once and can be tried again in its place', async () => {
  const { spoken, handedOver, answer, refuse, retry } = speak(['one', 'two', 'three', 'submit']);
  await answer(0, 3);
  // The second refusal finds "two" already failed and stays silent.
  await refuse(1, 2);
  expect(handedOver).toEqual(['one', 'no service']);
  expect(spoken.state.get()).toEqual({ isPending: false, hasFailed: true });
  await retry();
  // The mark stays until the queue is empty, so even "submit", answered before the failure,
  // arrives as held.
  expect(handedOver.slice(2)).toEqual(['again (held)', 'again (held)', 'submit (held)']);
  await spoken.add(new Float32Array(), async () => 'four');
  expect(handedOver.at(-1)).toBe('four');
});

test('who does not wait for a slow service can go on, and gets nothing that comes late', async () => {
  const { spoken, handedOver, answer } = speak(['one', 'two']);
  await answer(1);
  spoken.stopWaiting();
  // stopWaiting() took the request away, so this answer no longer matches and is thrown away.
  await answer(0);
  expect([handedOver, spoken.state.get()]).toEqual([[], { isPending: false, hasFailed: true }]);
  spoken.dropFailed();
  expect([handedOver, spoken.state.get().hasFailed]).toEqual([['two (held)'], false]);
});
