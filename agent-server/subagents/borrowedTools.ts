import { z } from 'zod';
import type { ConfigStore } from '../contracts.ts';
import { ownTool, ownToolSource, success, text } from '../extensions/ownTools.ts';
import { renderPrompt } from '../prompts/templates.ts';
import { SessionExtensions, splitToolName } from '../sessions/sessionExtensions.ts';
import { FINAL_OUTPUT } from '../turn/finalOutput.ts';

const { extension, tool } = splitToolName(FINAL_OUTPUT);
const finalOutput = ownToolSource(extension, [
  ownTool({
    name: tool,
    description: 'Hand in the result of your task. This ends your work.',
    input: z.object({
      summary: z.string().trim().min(1).describe('The whole result, in Markdown'),
    }),
    readOnly: true,
    onlySpeaks: true,
    run: async () => success(text('The result was handed in.')),
  }),
]);

/** A sub-agent starts none of its own. */
const isLent = (name: string) => splitToolName(name).extension !== 'summon';

/**
 * A sub-agent works with its parent's connections: no program is started for it, and an extension
 * that the parent loses is gone for it at once.
 */
export class BorrowedTools extends SessionExtensions {
  readonly #lender: SessionExtensions;
  readonly #config: ConfigStore;

  constructor(sessionId: string, lender: SessionExtensions, config: ConfigStore) {
    super(sessionId, () => Promise.reject(new Error('子代理只能使用主会话的扩展。')));
    this.#lender = lender;
    this.#config = config;
  }

  override tools() {
    return [...this.#lender.tools().filter(({ name }) => isLent(name)), ...finalOutput.tools()];
  }

  override findTool(name: string) {
    const own = finalOutput.tools().find((candidate) => candidate.name === name);
    if (own) return { tool: own, source: finalOutput };
    return isLent(name) ? this.#lender.findTool(name) : undefined;
  }

  override async instructions() {
    const role = { extension: 'summon', text: await renderPrompt(this.#config, 'subagent.md', {}) };
    const lent = await this.#lender.instructions();
    return [...lent.filter((told) => told.extension !== role.extension), role];
  }
}
