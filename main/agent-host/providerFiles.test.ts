/*
 * Tests the marking of vision models and the stored access modes against real files in a temporary
 * folder. The first test fills a provider folder with files that qualify and files that each miss
 * one condition, then compares the contents and the folder listing after marking. The second works
 * in its own subfolder and checks that account, project and other account do not share a value.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { expectMode } from '../../tests/expectMode.ts';
import { serviceOrigin } from '../cloud/serviceOrigin.ts';
import { applyAccessDefault, markVisionModels } from './providerFiles.ts';

const folder = mkdtempSync(join(tmpdir(), 'provider-files-'));
afterAll(() => rmSync(folder, { recursive: true }));

const providers = join(folder, 'config', 'custom_providers');
mkdirSync(providers, { recursive: true });

/**
 * Fulfils every condition for being marked; `change` replaces single fields to break one of them.
 * The headers are there to show that unrelated content survives.
 */
const provider = (name: string, change = {}) => ({
  name,
  display_name: 'Orvane Cloud',
  engine: 'openai',
  base_url: `${serviceOrigin}/`,
  headers: { kept: 'as it is' },
  models: [{ name: 'claude-opus-5-2' }],
  ...change,
});

function write(name: string, content: object): void {
  writeFileSync(join(providers, `${name}.json`), JSON.stringify(content));
}
const visionOf = (name: string) => {
  const { models } = JSON.parse(readFileSync(join(providers, `${name}.json`), 'utf8'));
  return models.map((model: { supports_vision?: boolean }) => model.supports_vision);
};

test('cloud models that see images are marked, once, and nothing else changes', () => {
  // The first and last of these match the name pattern; `-ultra` and `5-3` resemble names that do,
  // but must stay unmarked.
  const names = [
    'gemini-4-hydrogen-high',
    'gemini-4-hydrogen-ultra',
    'claude-opus-5-3',
    'gpt-6.2-sol',
  ];
  const models = [
    ...names.map((name) => ({ name })),
    { name: 'gpt-6.2-astra', supports_vision: false },
  ];
  write('custom_orvane_cloud', provider('custom_orvane_cloud', { models }));
  write('custom_orvane_cloud_2', provider('custom_orvane_cloud_2'));
  // Each differs in one respect: a second slash in the address, another display name, another
  // engine, a name unlike the file's, and a file name outside the pattern.
  const others = {
    custom_orvane_cloud_3: { base_url: `${serviceOrigin}//` },
    custom_orvane_cloud_4: { display_name: 'My Cloud' },
    custom_orvane_cloud_5: { engine: 'anthropic' },
    custom_orvane_cloud_6: { name: 'custom_orvane_cloud' },
    custom_other: {},
  };
  for (const [name, change] of Object.entries(others)) write(name, provider(name, change));
  // Broken JSON must neither throw nor keep the other files from being marked.
  writeFileSync(join(providers, 'custom_orvane_cloud_7.json'), '{');
  const outside = join(folder, 'outside.json');
  writeFileSync(outside, JSON.stringify(provider('custom_orvane_cloud_8')));
  // The content would qualify, but the path is a link, which is not followed.
  symlinkSync(outside, join(providers, 'custom_orvane_cloud_8.json'));
  const before = readdirSync(providers);

  expect(markVisionModels(folder, 'custom_orvane_cloud')).toBe(true);
  expect(visionOf('custom_orvane_cloud')).toEqual([true, undefined, undefined, true, false]);
  // With an id given, only that provider's file is touched.
  expect(visionOf('custom_orvane_cloud_2')).toEqual([undefined]);
  // The first call still finds the second provider to mark; the next finds nothing and reports no
  // change.
  expect([markVisionModels(folder), markVisionModels(folder)]).toEqual([true, false]);
  expect(JSON.parse(readFileSync(join(providers, 'custom_orvane_cloud_2.json'), 'utf8'))).toEqual(
    provider('custom_orvane_cloud_2', {
      models: [{ name: 'claude-opus-5-2', supports_vision: true }],
    }),
  );
  for (const name of [...Object.keys(others), 'custom_orvane_cloud_8']) {
    expect(visionOf(name), name).toEqual([undefined]);
  }
  // An equal listing shows that no temporary file was left behind.
  expect(readdirSync(providers)).toEqual(before);
  expect(markVisionModels(join(folder, 'missing'))).toBe(false);
});

test('the access modes of an account and of its projects are kept apart', async () => {
  const data = mkdtempSync(join(folder, 'data-'));
  expect(await applyAccessDefault(data, 'me')).toBeUndefined();
  expect(await applyAccessDefault(data, 'me', 'auto')).toBe('auto');
  expect(await applyAccessDefault(data, 'me', 'approve', '/project')).toBe('approve');
  // Reading with a project that has no choice of its own gives undefined, not the account's
  // `auto`.
  expect([
    await applyAccessDefault(data, 'me'),
    await applyAccessDefault(data, 'me', undefined, '/project'),
    await applyAccessDefault(data, 'me', undefined, '/play'),
    await applyAccessDefault(data, 'you'),
  ]).toEqual(['auto', 'approve', undefined, undefined]);
  await expect(applyAccessDefault(data, 'me', 'never')).rejects.toThrow('无效的访问模式');
  await expect(applyAccessDefault(data, 'me', 'auto', ' ')).rejects.toThrow('无效的项目');

  // The refused calls wrote nothing, so these are the files of the account and of its project.
  for (const name of readdirSync(data)) {
    expectMode(join(data, name), 0o600);
    writeFileSync(join(data, name), 'auto\n');
  }
  // The line break makes the text differ from `auto`, and only an exact mode counts.
  expect(await applyAccessDefault(data, 'me')).toBeUndefined();
});
