import { dirname } from 'node:path';
import { findResource } from '../lib/resources.ts';

/** The programs that come with the application. Other projects have a folder `src/bin` too. */
export function toolsFolder(): string {
  return dirname(findResource('bin', 'orvane-tools'));
}
