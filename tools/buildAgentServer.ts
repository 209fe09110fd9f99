import { chmodSync, cpSync, globSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build, type Plugin } from 'vite';
import { buildExecutable } from './buildExecutable.ts';

const root = join(import.meta.dirname, '..');

/**
 * Any program of the user can read the environment that a process was started with. The agent's own
 * tools could find the secrets there, answer its questions in the user's place and ask the core for
 * the user's cloud.
 */
const launcherOf = (command: string) => `#!/bin/sh
if [ -z "$NIMBREL_SERVER__SECRET_KEY" ]; then exec ${command} "$@"; fi
secret=$NIMBREL_SERVER__SECRET_KEY
knowledge=$ORVANE_KNOWLEDGE_BRIDGE
channels=$ORVANE_CHANNELS_BRIDGE
unset NIMBREL_SERVER__SECRET_KEY ORVANE_KNOWLEDGE_BRIDGE ORVANE_CHANNELS_BRIDGE
export NIMBREL_SECRETS_ON_STDIN=true
exec ${command} "$@" <<END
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

const quoted = (text: string) => `'${text.replaceAll("'", String.raw`'\''`)}'`;

/** Bundles the agent server and makes a launcher, by default where the application looks for it. */
export async function buildAgentServer(
  folder = join(root, 'dist', 'agent-server'),
  launcher = join(root, 'src', 'bin', process.platform === 'win32' ? 'nimbrel.exe' : 'nimbrel'),
): Promise<string> {
  await build({
    root,
    configFile: false,
    plugins: [filmDocuments],
    logLevel: 'error',
    // Native engines find their binaries beside their own files.
    ssr: {
      noExternal: true,
      external: ['node-llama-cpp', 'sherpa-onnx-node', '@napi-rs/keyring'],
      target: 'node',
    },
    build: {
      ssr: true,
      outDir: folder,
      emptyOutDir: true,
      copyPublicDir: false,
      target: 'node24',
      minify: true,
      rolldownOptions: {
        input: {
          nimbrel: 'agent-server/start.ts',
          officeWorker: 'agent-server/extensions/office/officeWorker.ts',
          repairWorker: 'agent-server/sessions/repairWorker.ts',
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
  cpSync(join(root, 'node_modules/pdfjs-dist/cmaps'), join(folder, 'cmaps'), { recursive: true });
  // The keychain's library is a program of this system; no bundle can hold it.
  for (const library of globSync('node_modules/@napi-rs/keyring*', { cwd: root })) {
    cpSync(join(root, library), join(folder, library), { recursive: true });
  }
  mkdirSync(join(launcher, '..'), { recursive: true });
  const program = join(folder, 'nimbrel.mjs');
  if (launcher.endsWith('.exe')) {
    buildExecutable(program, launcher);
    return launcher;
  }
  const command = [process.execPath, '--disable-warning=ExperimentalWarning', program];
  writeFileSync(launcher, launcherOf(command.map(quoted).join(' ')));
  chmodSync(launcher, 0o755);
  return launcher;
}

if (import.meta.main) console.log(await buildAgentServer());
