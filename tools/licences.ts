import { globSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { Plugin } from 'vite';

const PACKAGE = /^[^\0]*[\\/]node_modules[\\/](@[^\\/]+[\\/])?[^\\/]+/;
/** Some packages also bring fonts, tables or code of others, with a notice beside them. */
const NOTICE = /^(licen[cs]e|copying|notice|third-?party)(?!.*\.[cm]?[jt]s)/i;

function noticesOf(folder: string): string {
  const { name, version, license } = JSON.parse(
    readFileSync(join(folder, 'package.json'), 'utf8'),
  ) as Record<string, string>;
  const files = globSync('{*,*/*}', { cwd: folder }).filter((path) => NOTICE.test(basename(path)));
  const texts = files.toSorted().map((path) => readFileSync(join(folder, path), 'utf8').trim());
  return [`${name} ${version} (${license})`, ...texts].join('\n\n');
}

/**
 * Writes the licences of all packages in a build into one file beside it. The same plugin also goes
 * to the workers of that build, which are bundled before it.
 */
export function licences(name?: string): Plugin {
  const folders = new Set<string>();
  return {
    name: 'licences',
    apply: 'build',
    generateBundle(_options, bundle) {
      for (const file of Object.values(bundle)) {
        for (const module of file.type === 'chunk' ? file.moduleIds : []) {
          const folder = PACKAGE.exec(module)?.[0];
          if (folder) folders.add(folder);
        }
      }
      if (this.environment.getTopLevelConfig().isWorker || folders.size === 0) return;
      this.emitFile({
        type: 'asset',
        fileName: `${name ?? this.environment.name}.licences.txt`,
        source: [...folders]
          .toSorted()
          .map(noticesOf)
          .join(`\n\n${'-'.repeat(80)}\n\n`),
      });
    },
  };
}
