import { z } from 'zod';
import { CLOUD_KEY_OWNER } from '../../../shared/cloudModels.ts';
import { extensionName } from '../../config/records.ts';
import type { ConfigStore, ToolSource } from '../../contracts.ts';
import { ownTool, ownToolSource, success, text } from '../ownTools.ts';
import {
  addMemory,
  changeMemories,
  listMemories,
  personalMemoryFolder,
  projectMemoryFolder,
  removeMemory,
  type Memory,
} from './memoryFiles.ts';

/** What of the memories goes into every conversation; the rest is there to be recalled. */
const PROMPT_LIMIT = 8_000;

const category = z.string().min(1);
const scope = z
  .enum(['personal', 'project'])
  .default('personal')
  .describe('"personal" holds everywhere, "project" only in the working folder');

const tools = [
  ownTool({
    name: 'remember',
    description: 'Remember one fact or preference for later conversations, in one sentence.',
    input: z.object({
      category: category.describe('A short name, such as "preferences"'),
      content: z.string().min(1),
      scope,
    }),
    readOnly: false,
    async run({ category, content, scope }, context) {
      const folder = await folderOf(scope, context.workingDir);
      const added = await changeMemories(() => addMemory(folder, { category, content }));
      return success(text(added ? 'Remembered.' : 'This is already remembered.'));
    },
  }),
  ownTool({
    name: 'recall',
    description: 'Read what is remembered, all of it or one category.',
    input: z.object({ category: category.optional() }),
    readOnly: true,
    async run({ category }, context) {
      const all = await allMemories(context.workingDir);
      const memories = all.filter((memory) => memory.content !== '');
      const name = category?.toLowerCase();
      const wanted = memories.filter((memory) => !name || memory.category.toLowerCase() === name);
      const known = describe(wanted);
      if (known || memories.length === 0) return success(text(known || 'Nothing is remembered.'));
      const others = new Set(memories.map((memory) => memory.category));
      return success(text(`There is no such category, but: ${[...others].join(', ')}`));
    },
  }),
  ownTool({
    name: 'forget',
    description: 'Forget one remembered sentence, or a whole category.',
    input: z.object({
      category,
      content: z.string().min(1).optional().describe('The sentence; all when left out'),
      scope,
    }),
    readOnly: false,
    async run({ category, content, scope }, context) {
      const folder = await folderOf(scope, context.workingDir);
      const removed = await changeMemories(() => removeMemory(folder, category, content));
      return success(text(removed ? 'Forgotten.' : 'Nothing like this is remembered.'));
    },
  }),
];

async function describeKnown(workingDir: string): Promise<string> {
  const known = describe(await allMemories(workingDir));
  const rule =
    'When the user tells a lasting preference or fact about themselves or this project, ' +
    'remember it with `memory__remember`. Never store passwords or keys.';
  if (!known) return rule;
  const more = known.length > PROMPT_LIMIT ? '…\nThere is more: see `memory__recall`.' : '';
  return `${rule}\n\nRemembered so far:\n${known.slice(0, PROMPT_LIMIT)}${more}`;
}

/**
 * Lasting facts and preferences, kept as plain text files that the user can edit. What a chat is
 * told of them stays as it was at its start: with another text before it, the provider would read
 * the whole conversation anew. Another account or folder has its own, and whoever switches the
 * memory off is no longer remembered from the next message on.
 */
export function openMemory(config: Pick<ConfigStore, 'read' | 'enabledExtensions'>): ToolSource {
  let told: { wasOn: boolean; owner: unknown; workingDir: string; text: string } | undefined;
  let isOff = false;
  const source = ownToolSource('memory', tools);
  return {
    ...source,
    tools: () => (isOff ? [] : source.tools()),
    async instructions(workingDir) {
      const enabled = await config.enabledExtensions();
      const isOn = enabled.some(({ record }) => extensionName(record) === 'memory');
      const owner = await config.read(CLOUD_KEY_OWNER);
      // A chat may have it although new ones do not.
      isOff = told?.wasOn === true && !isOn;
      if (isOff) return '';
      if (told?.owner !== owner || told?.workingDir !== workingDir) {
        told = { wasOn: isOn, owner, workingDir, text: await describeKnown(workingDir) };
      }
      return told.text;
    },
  };
}

function folderOf(scope: 'personal' | 'project', workingDir: string): Promise<string> {
  return scope === 'project'
    ? projectMemoryFolder(workingDir)
    : Promise.resolve(personalMemoryFolder());
}

async function allMemories(workingDir: string): Promise<Memory[]> {
  const project = await projectMemoryFolder(workingDir).catch(() => undefined);
  const folders = [personalMemoryFolder(), ...(project === undefined ? [] : [project])];
  return (await Promise.all(folders.map(listMemories))).flat();
}

function describe(memories: readonly Memory[]): string {
  return memories
    .filter(({ content }) => content !== '')
    .map(({ category, content }) => `[${category}]\n${content}`)
    .join('\n\n');
}
