/*
 * Narrows the parent session's extensions to what one sub-agent may use and adds the tool that
 * hands in its result. Listing, lookup and instructions ask the lender anew on each call and apply
 * the recipe's choice, so nothing lent is cached here.
 */
import { z } from 'zod';
import type { ConfigStore, ToolSource } from '../contracts.ts';
import { ownTool, ownToolSource, success, text } from '../extensions/ownTools.ts';
import { renderPrompt } from '../prompts/templates.ts';
import type { Recipe } from '../recipes/recipe.ts';
import { choosesExtension, choosesTool } from '../recipes/recipeExtension.ts';
import { openResultTool } from '../recipes/resultTool.ts';
import { SessionExtensions, splitToolName } from '../sessions/sessionExtensions.ts';
import { FINAL_OUTPUT } from '../turn/finalOutput.ts';

const { extension, tool } = splitToolName(FINAL_OUTPUT);
/**
 * A summary of nothing but blanks fails the schema, since it is trimmed before its length is
 * checked.
 */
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

/** A sub-agent starts no further ones. */
const STARTER = 'summon__delegate';

/**
 * A sub-agent works with its parent's connections: no program is started for it, and an extension
 * that the parent loses is gone for it at once. A recipe may choose among them.
 */
export class BorrowedTools extends SessionExtensions {
  readonly #lender: SessionExtensions;
  readonly #config: ConfigStore;
  readonly #result: ToolSource;
  readonly #recipe: Recipe | undefined;

  constructor(
    sessionId: string,
    lender: SessionExtensions,
    config: ConfigStore,
    recipe: Recipe | undefined,
  ) {
    // Rejects whenever it is called, so no extension can be opened through this session.
    super(sessionId, () => Promise.reject(new Error('子代理只能使用主会话的扩展。')));
    this.#lender = lender;
    this.#config = config;
    const schema = recipe?.response?.json_schema;
    // Without a schema, sub-agents share the one `finalOutput`.
    this.#result = schema ? openResultTool(schema) : finalOutput;
    this.#recipe = recipe;
  }

  /**
   * The starter is ruled out first, so no recipe can bring it back.
   */
  #isLent(name: string): boolean {
    return name !== STARTER && choosesTool(this.#recipe, name);
  }

  /** The parent connects. */
  override async follow(): Promise<void> {}

  override async followBriefly(): Promise<void> {}

  override mayCome(name: string): boolean {
    return this.#isLent(name) && this.#lender.mayCome(name);
  }

  /**
   * With `summon__delegate` and `files__change` at the parent and no recipe, this gives
   * `files__change`, then the result tool.
   */
  override tools() {
    const lent = this.#lender.tools().filter(({ name }) => this.#isLent(name));
    return [...lent, ...this.#result.tools()];
  }

  /**
   * The result tool comes first, so a lent one of the same name cannot hide it. Lent names pass
   * the same check as in `tools`, or a model could call what it was not shown.
   */
  override findTool(name: string) {
    const own = this.#result.tools().find((candidate) => candidate.name === name);
    if (own) return { tool: own, source: this.#result };
    return this.#isLent(name) ? this.#lender.findTool(name) : undefined;
  }

  override async instructions(workingDir: string) {
    const text = await renderPrompt(this.#config, 'subagent.md', {});
    const role = { extension: splitToolName(STARTER).extension, text };
    const lent = (await this.#lender.instructions(workingDir)).filter(({ extension }) =>
      choosesExtension(this.#recipe, extension),
    );
    // Added after the filter, so the role stays even when the recipe leaves out its extension.
    return [...lent, role];
  }
}
