import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Tool } from '@modelcontextprotocol/client';
import { toolsLayout } from '../../../shared/toolsFolder.ts';
import { shortTool } from './shortTools.ts';

/** This tool would run a model's code with all the rights of the user, outside the browser. */
const LEFT_OUT = 'browser_run_code_unsafe';

export interface Playwright {
  runtime: string;
  script: string;
  tools: readonly Tool[];
}

const known = new Map<string, Playwright>();

/** The Playwright of the application's tools folder, which the core names. */
export function findPlaywright(): Playwright | undefined {
  const folder = process.env['ORVANE_TOOLS_FOLDER'];
  if (!folder || known.has(folder)) return known.get(folder ?? '');
  const layout = toolsLayout(process.platform);
  const runtime = join(folder, layout.runtime);
  const script = join(folder, layout.playwright);
  const list = join(folder, layout.browserTools);
  if (![runtime, script, list].every((path) => existsSync(path))) return undefined;
  const listed = JSON.parse(readFileSync(list, 'utf8')) as Tool[];
  const tools = listed.filter(({ name }) => name !== LEFT_OUT).map(shortTool);
  known.set(folder, { runtime, script, tools });
  return known.get(folder);
}
