import { constants, cpSync, existsSync, readFileSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';

const root = join(import.meta.dirname, '..');
const installed = join(root, 'node_modules');

interface Manifest {
  dependencies?: Record<string, string>;
  optionalDependencies?: Record<string, string>;
}

/** Where a package in `folder` finds another one; nowhere when that one is for other systems. */
function findPackage(name: string, folder: string): string | undefined {
  const found = join(folder, 'node_modules', name);
  if (existsSync(found)) return found;
  return folder === root ? undefined : findPackage(name, dirname(folder));
}

function collect(name: string, user: string, found: Set<string>): void {
  const folder = findPackage(name, user);
  if (folder === undefined || found.has(folder)) return;
  // Some systems also get the engine for another processor.
  if (name.startsWith('@node-llama-cpp/') && !name.includes(process.arch)) return;
  found.add(folder);
  const manifest = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) as Manifest;
  const needed = { ...manifest.dependencies, ...manifest.optionalDependencies };
  for (const next of Object.keys(needed)) collect(next, folder, found);
}

/** Packages inside others are found by themselves; the bundle is the source code of an engine. */
const isNeeded = (path: string) => !['node_modules', 'gitRelease.bundle'].includes(basename(path));

/** Copies packages with all that they need, so that `target` works on a computer without this project. */
export function copyPackages(names: readonly string[], target: string): void {
  const found = new Set<string>();
  for (const name of names) collect(name, root, found);
  for (const folder of found) {
    cpSync(folder, join(target, relative(installed, folder)), {
      recursive: true,
      mode: constants.COPYFILE_FICLONE,
      filter: isNeeded,
    });
  }
}
