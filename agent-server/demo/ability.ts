import type { JsonObject } from '../contracts.ts';
import type { AttachedFile } from '../sessions/visibleText.ts';

/** What the demo model does with a request: says something, or calls a tool by its full name. */
export type Step = { say: string } | { tool: string; input: JsonObject };

export interface Ability {
  /** A line of the list that the model shows. */
  example: string;
  recognise(text: string, files: readonly AttachedFile[]): Step | undefined;
}
