/*
 * Drives a ScheduleForm against a scripted agent and a replaced file picker, and checks what it
 * submits and which problem it shows. The agent is started once for all tests. Its answer to a
 * link is the shared `decoded`, so a test that gives a link has to set that first.
 */
import { bridge } from '../../../tests/window.ts';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type ScriptedAgent, startScriptedAgent } from '../../../tests/scriptedAgent.ts';
import { ScheduleForm } from './scheduleForm.ts';

const recipe = {
  version: '1.0.0',
  title: 'Daily Report (CN)',
  description: 'Sums up',
  prompt: 'Sum up',
};
const link = (config: string) => `orvane://recipe?config=${config}`;
const CRON = '0 0 9 * * *';

let agent: ScriptedAgent;
/**
 * A promise and not a plain value, so that a test can hold the answer back and act in between.
 */
let decoded: Promise<object>;
beforeAll(async () => {
  agent = await startScriptedAgent({
    'recipes/decode': () => decoded,
    'recipes/parse': () => ({ recipe }),
    'recipes/list': () => ({
      recipes: [
        { id: 'free', recipe, file_path: '', last_modified: '' },
        { id: 'taken', recipe, file_path: '', last_modified: '', schedule_cron: CRON },
      ],
    }),
  });
  bridge.getAcpConnectionInfo = async () => agent.connectionInfo;
  vi.spyOn(console, 'error').mockReturnValue();
});
afterAll(() => agent.stop());

const chooseFile = (form: ScheduleForm, filePath: string) => {
  bridge.selectRecipeFile = async () => ({ filePath, file: 'title: …', found: true, error: null });
  return form.chooseFile();
};

// The name comes from the title: 'Daily Report (CN)' becomes 'daily-report-cn'. The empty
// extensions list has to survive, as it differs from having none given.
test('a link fills the form, and a run without extensions stays one', async () => {
  decoded = Promise.resolve({ recipe: { ...recipe, extensions: [] } });
  const form = new ScheduleForm(link('x'));
  // The constructor starts the reading without handing out its promise, so polling is the way to
  // wait for it.
  await expect.poll(() => form.state.get().recipe).toBeDefined();
  expect(form.submit(CRON)).toEqual({
    sourceType: 'deeplink',
    id: 'daily-report-cn',
    recipe: { ...recipe, extensions: [] },
    cron: CRON,
  });
  form.setName(' ');
  expect([form.submit(CRON), form.state.get().problem]).toEqual([undefined, 'scheduleIdRequired']);
});

test.each([
  ['recipe', Promise.resolve({ recipe })],
  ['error', Promise.resolve({ recipe: { ...recipe, prompt: null } })],
])('a late %s of a link is nobody’s any more', async (_kind, answer) => {
  const late = Promise.withResolvers<object>();
  decoded = late.promise;
  const form = new ScheduleForm();
  form.setSource('deeplink');
  const reading = form.setDeepLink(link('x'));
  // Leaving the source while the link is still being decoded makes its answer outdated, be it a
  // recipe or a failure.
  form.setSource('file');
  late.resolve(await answer);
  await reading;
  expect(form.state.get()).toMatchObject({ name: '', recipe: undefined, problem: undefined });
});

test('a file of another type changes nothing but says so', async () => {
  const form = new ScheduleForm();
  await chooseFile(form, '/tasks/daily.yml');
  await chooseFile(form, '/tasks/notes.txt');
  expect(form.state.get()).toMatchObject({
    filePath: '/tasks/daily.yml',
    problem: 'invalidFileType',
    recipe,
  });
});

test('a saved recipe is scheduled by its id, and only once', async () => {
  const form = new ScheduleForm();
  form.setSource('saved');
  // Choosing before the list is there would find nothing.
  await expect.poll(() => form.state.get().saved).toHaveLength(2);
  form.chooseSaved('taken');
  expect(form.state.get().problem).toBe('recipeAlreadyScheduled');
  // The refused choice left no recipe behind, so submitting replaces the first problem with
  // another.
  expect([form.submit(CRON), form.state.get().problem]).toEqual([undefined, 'provideValidRecipe']);
  form.chooseSaved('free');
  const saved = { sourceType: 'saved', recipeId: 'free', cron: CRON };
  expect(form.submit(CRON)).toEqual({ ...saved, recipe: form.state.get().recipe });
});
