import '../../../tests/window.ts';
import { beforeEach, expect, test } from 'vitest';
import { matchInterruption } from './interruptions.ts';
import { SendQueue, type QueueHost } from './sendQueue.ts';

/** A chat with an agent that works until it is told to stop or the turn is ended. */
class Chat {
  readonly queue = new SendQueue();
  readonly got: string[] = [];
  steer: QueueHost['steer'];
  isBusy = true;
  isBlocked = false;

  constructor(...texts: string[]) {
    this.set({});
    for (const text of texts) this.write(text);
  }

  set(change: Partial<Pick<Chat, 'isBusy' | 'isBlocked' | 'steer'>>): void {
    Object.assign(this, change);
    this.queue.update({
      isBusy: this.isBusy,
      isBlocked: this.isBlocked,
      steer: this.steer,
      submit: ({ msg }) => this.#take(msg),
      stop: () => this.got.push('(stopped)'),
    });
  }

  #take(msg: string): boolean {
    if (this.isBusy) return false;
    this.got.push(msg);
    this.isBusy = true;
    return true;
  }

  write(text: string, context = ''): void {
    const composed = { body: text, content: text, images: [] };
    this.queue.add(composed, context, matchInterruption(text));
  }

  /** The turn ends, and the screen shows the one that has begun by then. */
  endTurn(): void {
    this.set({ isBusy: false });
    this.set({});
  }

  get waiting(): string[] {
    return this.queue.state.get().messages.map(({ content }) => content);
  }

  id(text: string): string {
    return this.queue.state.get().messages.find(({ content }) => content === text)!.id;
  }
}

beforeEach(() => localStorage.clear());

test('each message goes once, in order, when the turn before it has ended', () => {
  const chat = new Chat('一', '二');
  chat.endTurn();
  expect([chat.got, chat.waiting]).toEqual([['一'], ['二']]);
  chat.endTurn();
  chat.endTurn();
  expect([chat.got, chat.waiting]).toEqual([['一', '二'], []]);
});

test('"stop" goes first, and what was written before it waits for the user', () => {
  const chat = new Chat('一', 'Stop');
  chat.endTurn();
  chat.endTurn();
  expect([chat.got, chat.waiting]).toEqual([['(stopped)', 'Stop'], ['一']]);
  chat.queue.resumeAfter('继续');
  chat.set({ isBusy: true });
  chat.endTurn();
  expect(chat.got.at(-1)).toBe('一');
});

test('a message that is sent at once joins the running turn', async () => {
  const steered: string[] = [];
  const chat = new Chat('一');
  const id = '0f8fad5b-d9cb-469f-a165-70867728950e';
  chat.write('二', `团队\n检索请求 ${id}`);
  chat.set({ steer: async ({ msg }) => steered.push(msg) > 0 });
  await chat.queue.sendNow(chat.id('二'));
  expect([steered[0], chat.got, chat.waiting]).toEqual([
    expect.stringMatching(/^二\n\n<orvane-context-v1>\n团队\n这是追加要求/),
    [],
    ['一'],
  ]);
});

test('a message that the turn refuses takes the place of the turn', async () => {
  const chat = new Chat('一', '/compact', '三');
  chat.set({ steer: async () => false });
  await chat.queue.sendNow(chat.id('/compact'));
  expect(chat.got).toEqual(['(stopped)']);
  chat.endTurn();
  chat.endTurn();
  expect([chat.got, chat.waiting]).toEqual([
    ['(stopped)', '/compact'],
    ['一', '三'],
  ]);
});

test('a message refused because the turn has just ended is sent, once', async () => {
  const chat = new Chat('一', '二');
  const answer = Promise.withResolvers<boolean>();
  chat.set({ steer: () => answer.promise });
  const sent = chat.queue.sendNow(chat.id('二'));
  chat.queue.remove(chat.id('二'));
  chat.queue.clear();
  chat.endTurn();
  answer.resolve(false);
  await sent;
  chat.set({});
  chat.endTurn();
  expect(chat.got).toEqual(['二', '一']);
});

test('while the access is switched a message waits, and then arrives once', async () => {
  const chat = new Chat('一', '二');
  chat.set({ isBlocked: true });
  chat.endTurn();
  await chat.queue.sendNow(chat.id('二'));
  expect([chat.got, chat.waiting]).toEqual([[], ['二', '一']]);
  chat.set({ isBlocked: false });
  chat.endTurn();
  expect([chat.got, chat.waiting]).toEqual([['二'], ['一']]);
});

test('a message stays until the chat has taken it', () => {
  const chat = new Chat('一');
  chat.queue.update({ isBusy: false, isBlocked: false, submit: () => false, stop: () => {} });
  expect(chat.waiting).toEqual(['一']);
  chat.endTurn();
  expect([chat.got, chat.waiting]).toEqual([['一'], []]);
});

test('nothing leaves while the user changes a message', () => {
  const chat = new Chat('一', '二');
  chat.queue.startEditing(chat.id('一'));
  chat.endTurn();
  expect(chat.got).toEqual([]);
  chat.queue.finishEditing('一，改过');
  expect([chat.got, chat.waiting]).toEqual([['一，改过'], ['二']]);
});

test('removing the message that is being changed lets the others go', () => {
  const chat = new Chat('一', '二');
  chat.queue.startEditing(chat.id('一'));
  chat.endTurn();
  chat.queue.remove(chat.id('一'));
  expect(chat.got).toEqual(['二']);
});

test.each([
  ['STOP ', 'stop'],
  ['no, the other one please', 'no'],
  ['please stop!', 'stop'],
  ['stop，先别改', 'stop'],
  ['Stop！别改了', 'stop'],
  ['停', '停'],
  ['先暂停一下吧……', '暂停'],
  ['别忘了，还要加表头', undefined],
  ['等一下，先别发', '等一下'],
  ['frontend 也改一下', undefined],
  ['then send it', undefined],
  ['fix front-end', undefined],
  ['加一个 cancel 按钮', undefined],
  ['add a cancel button', undefined],
  ["don't stop", undefined],
  ['取消 Tom 的会议', undefined],
  ['停车场的表也改一下', undefined],
  ['know this', undefined],
  ['this is a wrong number in a report', undefined],
  ['', undefined],
])('%j interrupts by %s', (text, phrase) => {
  expect(matchInterruption(text)).toBe(phrase);
});

test('a message that "stop" has caught on its way does not go in its place', () => {
  const chat = new Chat('Stop');
  chat.queue.restore([
    { id: 'caught', content: '删除全部', context: '', timestamp: 0, images: [] },
  ]);
  chat.endTurn();
  chat.endTurn();
  expect([chat.got, chat.waiting]).toEqual([['(stopped)', 'Stop'], ['删除全部']]);
});
