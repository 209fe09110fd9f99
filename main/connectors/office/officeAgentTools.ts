import type { OwnerContext } from '../../cloud/owner.ts';
import type { JsonRecord } from '../../lib/checks.ts';

export interface OfficeAgentCall extends OwnerContext {
  /** Begins with "office_". */
  method: string;
  args: JsonRecord;
  /** Nobody is asked on behalf of an agent that gave up. */
  gaveUp: AbortSignal;
}

/** Serves what the agent asks of the user's online documents; a failure's text is for the agent. */
export async function runOfficeAgentTool({ method }: OfficeAgentCall): Promise<unknown> {
  throw new Error(`此版本尚未提供 ${method}。`);
}
