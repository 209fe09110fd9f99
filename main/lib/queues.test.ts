import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { SerialQueue } from './serialQueue.ts';
import { SingleFlight } from './singleFlight.ts';

test('jobs run one after the other, also behind a failed one', async () => {
  const queue = new SerialQueue();
  const seen: string[] = [];
  const job = (name: string) => async () => {
    seen.push(`${name} starts`);
    await sleep(5);
    seen.push(`${name} ends`);
    if (name === 'bad') throw new Error(name);
  };
  const outcomes = await Promise.allSettled([queue.add(job('bad')), queue.add(job('good'))]);
  expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'fulfilled']);
  expect(seen).toEqual(['bad starts', 'bad ends', 'good starts', 'good ends']);
});

test('callers share a running job and start a new one after it', async () => {
  const flight = new SingleFlight<string, number>();
  let runs = 0;
  const job = async () => {
    await sleep(5);
    runs += 1;
    if (runs === 1) throw new Error('first');
    return runs;
  };
  const first = await Promise.allSettled([flight.run('a', job), flight.run('a', job)]);
  expect(first.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  expect(await flight.run('a', job)).toBe(2);
});
