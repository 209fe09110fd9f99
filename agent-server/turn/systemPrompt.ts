import { platform } from 'node:os';
import { join } from 'node:path';
import { readPlainFile } from '../config/plainFile.ts';
import type { ConfigStore, ToolDefinition } from '../contracts.ts';
import { renderPrompt } from '../prompts/templates.ts';
import { splitToolName } from '../sessions/sessionExtensions.ts';
import type { Session } from '../sessions/sessionStore.ts';

const HINTS_FILE = '.nimbrelhints';
const HINTS_LIMIT = 32_000;

export interface ExtensionInstructions {
  extension: string;
  text: string;
}

/** A piece of the system prompt, as the report on the context lists it. */
export interface PromptSection {
  category: 'system_prompt' | 'turn_context' | 'extension_instructions' | 'additional_instructions';
  label: string;
  source?: string;
  text: string;
}

async function readHints(path: string): Promise<string> {
  const bytes = await readPlainFile(path, 4 * HINTS_LIMIT).catch(() => Buffer.alloc(0));
  return bytes.toString().slice(0, HINTS_LIMIT).trim();
}

/** The date without the time, so that providers can reuse the prompt all day. */
export async function systemPrompt(
  config: Pick<ConfigStore, 'customPrompt'>,
  {
    workingDir,
    recipe,
    systemPrompt: own,
  }: Pick<Session, 'workingDir' | 'recipe' | 'systemPrompt'>,
  tools: readonly ToolDefinition[],
  instructions: readonly ExtensionInstructions[],
  now = new Date(),
): Promise<PromptSection[]> {
  const hintsPath = join(workingDir, HINTS_FILE);
  const hints = await readHints(hintsPath);
  const date = `${now.getFullYear()}-${now.getMonth() + 1}-${now.getDate()}`;
  // Models often reckon the weekday wrong, and with it "next Friday".
  const weekday = now.toLocaleDateString('en', { weekday: 'long' });
  const extensions = [...new Set(tools.map(({ name }) => splitToolName(name).extension))];
  const sections: PromptSection[] = [
    {
      category: 'system_prompt',
      label: '系统提示词',
      text:
        own ??
        (await renderPrompt(config, 'system.md', {
          extensions,
          date,
          platform: platform(),
          working_dir: workingDir,
        })),
    },
    {
      category: 'turn_context',
      label: '日期与工作文件夹',
      text: `Today is ${weekday}, ${date}. The system is ${platform()}. The working folder is ${workingDir}; relative paths start there.`,
    },
    {
      category: 'additional_instructions',
      label: recipe?.title ?? '',
      text: recipe?.instructions
        ? await renderPrompt(config, 'recipe.md', {
            title: recipe.title,
            instructions: recipe.instructions,
          })
        : '',
    },
    ...instructions.map(({ extension, text }) => ({
      category: 'extension_instructions' as const,
      label: extension,
      text,
    })),
    {
      category: 'additional_instructions',
      label: HINTS_FILE,
      source: hintsPath,
      text: hints && `The user keeps these notes for work in this folder:\n\n${hints}`,
    },
  ];
  return sections.filter(({ text }) => text !== '');
}
