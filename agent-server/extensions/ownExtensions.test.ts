/*
 * Opens extensions that run inside the program and checks what each would offer to a model.
 * Built-ins go in by name and launchers as bundled records, all through one opener, after the
 * environment has been stubbed with the folder, origin and bridges that some launchers depend on.
 * A recursive walk over each tool's schema gathers faults as readable strings, so an empty list is
 * a pass and a failure names the tool and the field's fault.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { bundledRecord } from '../../tests/ownExtension.ts';
import { describeToolActivity } from '../../renderer/agent/activity/toolActivity.ts';
import { buildToolsFolder } from '../../tools/buildToolsFolder.ts';
import type { ConfigStore, JsonObject, ToolDefinition } from '../contracts.ts';
import { providerToolName, toolParameters } from '../models/toolNames.ts';
import { openDesktop } from './desktop/desktop.ts';
import { extensionOpener } from './openExtension.ts';

const builtIn = 'apps autovisualiser computercontroller developer memory summon todo tutorial';
const launchers =
  'orvane-channels orvane-image orvane-knowledge orvane-office orvane-playwright orvane-search';

const COMMON_WORD =
  /^(?:type|description|enum|default|properties|required|additionalProperties|items|anyOf|(?:min|max)(?:imum|Length|Items))$/;

/** What the strictest providers refuse; one such tool would fail every request of a chat. */
function faultsOf(schema: JsonObject, place: string): string[] {
  const { type, properties = {}, items, anyOf = [] } = schema;
  // A missing `items` becomes an empty list that `flat` removes, so a single `items` schema and
  // the members of `anyOf` end up side by side.
  const inner = [...Object.values(properties as object), ...[items ?? [], anyOf].flat()];
  // Checks that pass leave `false`, which is dropped below. A type list such as ['array', 'null']
  // counts as no single type, and a missing `maximum` turns into NaN, which exceeds nothing.
  const faults = [
    ...Object.keys(schema).filter((word) => !COMMON_WORD.test(word)),
    typeof type !== 'string' && !('anyOf' in schema) && 'no single type',
    type === 'array' && !items && 'a list without items',
    Number(schema['maximum']) > 2 ** 31 && 'a bound beyond 32 bits',
  ];
  return [
    ...faults.flatMap((fault) => (fault ? `${place}: ${fault}` : [])),
    ...inner.flatMap((one) => faultsOf(one, place)),
  ];
}

const hasTitle = ({ name }: ToolDefinition) =>
  /\p{Script=Han}/u.test(describeToolActivity(name, {}, 'pending').label);

test('all tools that come with the application have a title, and names and schemas that every provider takes', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'own-tools-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  await buildToolsFolder(join(folder, 'bin'));
  vi.stubEnv('ORVANE_TOOLS_FOLDER', join(folder, 'bin'));
  vi.stubEnv('ORVANE_SERVICE_ORIGIN', 'https://cloud.invalid');
  vi.stubEnv('ORVANE_CHANNELS_BRIDGE', `${join(folder, 'bridge')}|secret`);
  vi.stubEnv('ORVANE_KNOWLEDGE_BRIDGE', `${join(folder, 'bridge')}|secret`);
  // This store has only `read`, which finds nothing, so opening has to work without saved
  // settings.
  const open = extensionOpener({ read: async () => undefined } as unknown as ConfigStore);
  const place = { sessionId: 's1', workingDir: folder };
  const opened = [
    ...builtIn.split(' ').map((name) => ({ type: 'builtin', name })),
    ...launchers
      .split(' ')
      // Only the browser's extension is not called like its launcher.
      .map((name) => bundledRecord(name, { name: name.replace('playwright', 'browser') })),
  ].map((record) => open(record, place, new AbortController().signal));
  const desktop = openDesktop(bundledRecord('orvane-desktop'), 'win32');
  for (const source of [...(await Promise.all(opened)), desktop]) {
    // The list is taken before closing, and closing comes before the checks, so a failed
    // expectation still leaves this source closed.
    const tools = source.tools();
    await source.close();
    expect(tools).not.toEqual([]);
    expect(tools.filter((tool) => !hasTitle(tool)).map(({ name }) => name)).toEqual([]);
    expect(tools.filter(({ name }) => providerToolName(name) !== name)).toEqual([]);
    expect(tools.flatMap((tool) => faultsOf(toolParameters(tool), tool.name))).toEqual([]);
  }
});
