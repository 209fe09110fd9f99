import type { OfficeCliId } from '../officeConnectors.ts';

export interface OfficeCliOptions {
  /** Instead of the owner's profile folder. */
  cwd?: string;
  signal?: AbortSignal;
  /** A login or first configuration: the user needs minutes for its page. */
  setup?: boolean;
  /** Called with all that the tool writes, as it comes. */
  onOutput?: (text: string) => void;
  /** Called before the tool starts. */
  assertActive?: () => void;
}

/** Runs a connector's command-line tool for an owner and answers its standard output. */
export async function runOfficeCli(
  _owner: string,
  connector: OfficeCliId,
  _args: readonly string[],
  _options: OfficeCliOptions = {},
): Promise<string> {
  throw new Error(`The command-line tool of ${connector} cannot be run yet.`);
}
