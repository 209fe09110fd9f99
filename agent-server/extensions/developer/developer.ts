import type { ToolSource } from '../../seams.ts';
import { ownToolSource } from '../ownTools.ts';
import { fileTools } from './files.ts';
import { searchTools } from './search.ts';
import { createShell } from './shell.ts';

const DEFAULT_IDLE_SECONDS = 300;

/** Work on the user's files and with their command line. */
export function openDeveloper(timeoutSeconds = DEFAULT_IDLE_SECONDS): ToolSource {
  const shell = createShell(timeoutSeconds);
  return ownToolSource('developer', [shell.tool, ...fileTools, ...searchTools], {
    close: () => shell.close(),
  });
}
