/*
 * Runs the template stores against a scripted agent whose answers can be held back, to check what
 * happens when answers come late or fail. Both tests share the agent, its record of calls and the
 * module's stores.
 */
import { bridge } from '../../../tests/window.ts';
import { afterAll, expect, test } from 'vitest';
import { startScriptedAgent } from '../../../tests/scriptedAgent.ts';
import * as templates from './promptTemplates.ts';

/**
 * Promises that a test resolves by hand, so it decides when the agent answers.
 */
const slow = { get: Promise.withResolvers<void>(), save: Promise.withResolvers<void>() };
/**
 * All entries count as customized, so `resetAllPrompts` has a reason to reset each of them.
 */
const describe = (name: string) => ({
  name,
  description: '',
  defaultContent: '',
  isCustomized: true,
});
const agent = await startScriptedAgent({
  'config/prompts/list': () => ({ prompts: ['a', 'b', 'c'].map(describe) }),
  'config/prompts/get': async ({ name }) => {
    // Just `a` waits; `b` is answered at once and so overtakes it.
    if (name === 'a') await slow.get.promise;
    return { ...describe(name), content: `text of ${name}` };
  },
  'config/prompts/save': () => slow.save.promise.then(() => ({ message: '' })),
  'config/prompts/reset': ({ name }) =>
    name === 'b' ? Promise.reject(new Error('No')) : { message: '' },
});
bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
bridge.reportUnsavedEdits = () => undefined;
afterAll(() => agent.stop());

const sent = (method: string) =>
  agent.calls
    .filter((call) => call.method === `config/prompts/${method}`)
    .map(({ params }) => params);

test('a late answer is not taken for the open template, nor later typing for saved', async () => {
  const first = templates.editPrompt('a');
  templates.closePrompt();
  await templates.editPrompt('b');
  slow.get.resolve();
  await first;
  expect(templates.openPrompt.get()).toMatchObject({ name: 'b', text: 'text of b' });

  templates.setPromptText('one');
  const saving = templates.savePrompt(templates.openPrompt.get()!);
  // Waits until the save has reached the agent, so the typing below surely comes after the text
  // was sent.
  await expect.poll(() => sent('save')).toEqual([{ name: 'b', content: 'one' }]);
  templates.setPromptText('one two');
  slow.save.resolve();
  await saving;
  expect(templates.openPrompt.get()).toMatchObject({ text: 'one two', stored: { content: 'one' } });
});

test('resetting all stops at the first that fails', async () => {
  await templates.loadPrompts();
  await expect(templates.resetAllPrompts()).rejects.toThrow();
  // `c` is customized too, but the refusal of `b` ends the loop before its turn.
  expect(sent('reset')).toEqual([{ name: 'a' }, { name: 'b' }]);
});
