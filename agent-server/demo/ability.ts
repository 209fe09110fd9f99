import type { JsonObject } from '../contracts.ts';
import type { AttachedFile } from '../sessions/visibleText.ts';

/** A tool by its full name. */
export interface Call {
  tool: string;
  input: JsonObject;
}

/** What the demo model does with a request: says something, or calls one tool or several. */
export type Step = { say: string } | Call | Call[];

export interface Ability {
  /** A line of the list that the model shows. */
  example?: string;
  /** Said where the session lacks the tool. */
  withoutTool?: string;
  recognise(text: string, files: readonly AttachedFile[]): Step | undefined;
}
