import { chmodSync, cpSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { build, type Plugin } from 'vite';
import { toolsLayout } from '../shared/toolsFolder.ts';
import { buildExecutable } from './buildExecutable.ts';
import { nativePackages } from './buildToolsFolder.ts';
import { licences } from './licences.ts';

const root = join(import.meta.dirname, '..');

/**
 * Any program of the user can read the environment that a process was started with. The agent's own
 * tools could find the secrets there, answer its questions in the user's place and ask the core for
 * the user's cloud.
 */
const launcherOf = (runtime: string, program: string) => `#!/bin/sh
folder=\${0%/*}
run() { exec "$folder/${runtime}" --disable-warning=ExperimentalWarning "$folder/${program}" "$@"; }
if [ -z "$NIMBREL_SERVER__SECRET_KEY" ]; then run "$@"; fi
secret=$NIMBREL_SERVER__SECRET_KEY
knowledge=$ORVANE_KNOWLEDGE_BRIDGE
channels=$ORVANE_CHANNELS_BRIDGE
unset NIMBREL_SERVER__SECRET_KEY ORVANE_KNOWLEDGE_BRIDGE ORVANE_CHANNELS_BRIDGE
export NIMBREL_SECRETS_ON_STDIN=true
run "$@" <<END
$secret
$knowledge
$channels
END
`;

/** The film library's documents go into a file of their own, which is read at the first search. */
const filmDocuments: Plugin = {
  name: 'film-documents',
  async load(id) {
    if (!id.endsWith('/filmDocuments.ts')) return null;
    const { default: documents } =
      await import('../agent-server/extensions/knowledge/filmDocuments.ts');
    return `export default ${JSON.stringify(documents)}`;
  },
};

/**
 * Bundles the agent server and makes its launcher, whose path is answered. It needs what
 * `buildToolsFolder` puts into the same folder, and works wherever that folder is moved.
 */
export async function buildAgentServer(
  folder = join(root, 'src', 'bin'),
  platform: string = process.platform,
): Promise<string> {
  const layout = toolsLayout(platform);
  const program = join(folder, layout.agent);
  await build({
    root,
    configFile: false,
    plugins: [filmDocuments, licences('agent')],
    logLevel: 'error',
    // Native engines find their binaries beside their own files, and no bundle can hold those.
    ssr: {
      noExternal: true,
      external: nativePackages,
      target: 'node',
    },
    build: {
      ssr: true,
      outDir: dirname(program),
      emptyOutDir: true,
      copyPublicDir: false,
      target: 'node24',
      minify: true,
      rolldownOptions: {
        input: {
          nimbrel: 'agent-server/start.ts',
          agentJobs: 'agent-server/jobs/agentJobs.ts',
          keepToSite: 'agent-server/extensions/browser/keepToSite.ts',
        },
        output: {
          format: 'es',
          entryFileNames: '[name].mjs',
          chunkFileNames: '[name]-[hash].mjs',
        },
      },
    },
  });
  // Many Chinese PDF files cannot be read without these character tables.
  cpSync(join(root, 'node_modules/pdfjs-dist/cmaps'), join(program, '..', 'cmaps'), {
    recursive: true,
  });
  const launcher = join(folder, layout.agentLauncher);
  if (launcher.endsWith('.exe')) {
    buildExecutable(`./${layout.agent}`, launcher);
    return launcher;
  }
  writeFileSync(launcher, launcherOf(layout.runtime, layout.agent));
  chmodSync(launcher, 0o755);
  return launcher;
}

if (import.meta.main) console.log(await buildAgentServer());
