import type { ToolSource } from '../../contracts.ts';
import { ownToolSource } from '../ownTools.ts';
import { fileTools } from './files.ts';
import { searchTools } from './search.ts';
import { createShell } from './shell.ts';

/** Work on the user's files and with their command line. */
export function openDeveloper(idleSeconds: number): ToolSource {
  const { tool: shell, ...life } = createShell(idleSeconds);
  return { ...ownToolSource('developer', [shell, ...fileTools, ...searchTools]), ...life };
}
