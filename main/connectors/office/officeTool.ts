import type { JsonObject } from '../../../shared/jsonObject.ts';

/** What every document tool of every office connector looks like to the agent. */
export interface OfficeTool {
  name: string;
  description: string;
  /** A JSON Schema of type `object`. */
  inputSchema: JsonObject;
  /** The tool changes something or sends data out, so it runs only through `office_write`. */
  write: boolean;
}
