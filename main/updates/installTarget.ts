/** Which folder an update replaces, and what of the archive takes its place. */
import { existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, extname, join, parse, relative } from 'node:path';

export interface InstallTarget {
  /** What is replaced as a whole. */
  target: string;
  /** What is started afterwards. */
  relaunch: string;
  /** The program within the target. */
  executable: string;
}

/**
 * Compared in lower case with the last part of the path, so new entries must be in lower case.
 */
const sharedNames = new Set(
  (
    'applications,appdata,bin,desktop,documents,downloads,dropbox,etc,home,local,music,onedrive,opt,' +
    'pictures,program files,program files (x86),programdata,roaming,temp,tmp,usr,users,var,videos'
  ).split(','),
);
const ownEntries = new Set(
  (
    'locales,resources,swiftshader,chrome-sandbox,chrome_crashpad_handler,icudtl.dat,libvulkan.so.1,' +
    'license,licenses.chromium.html,version'
  ).split(','),
);
/**
 * Only the last ending is looked at: `libvulkan.so.1` ends in `.1` and therefore stands in the
 * list above by its full name.
 */
const ownEndings = new Set('.bin,.dat,.dll,.exe,.html,.json,.node,.pak,.so,.txt'.split(','));
const FOREIGN_SHOWN = 5;
const DEEPEST_PAYLOAD = 3;

/** An installer keeps a record of its files, which only it may change. */
export function isInstallerBased(executable: string, platform = process.platform): boolean {
  if (platform !== 'win32') return false;
  const name = basename(executable, extname(executable));
  return existsSync(join(dirname(executable), `Uninstall ${name}.exe`));
}

/**
 * Only names are judged, not contents: `data.json` passes, while `photo.jpg` or a folder `backup`
 * makes the update be refused.
 */
function isOwn(name: string, executable: string): boolean {
  const lower = name.toLowerCase();
  return (
    lower.startsWith('.') ||
    name === executable ||
    ownEntries.has(lower) ||
    ownEndings.has(extname(lower))
  );
}

/**
 * Gives the end of a sentence that the caller begins with the folder, or an empty string if the
 * folder may be replaced. After the installer's mark, the signs of the program are required, then
 * shared places are ruled out, and last a single entry that is not the program's is enough to
 * refuse.
 */
async function refusalOf(folder: string, executable: string): Promise<string> {
  const entries = await readdir(folder);
  const resources = join(folder, 'resources');
  const hasApp = ['app.asar', 'app'].some((name) => existsSync(join(resources, name)));
  if (isInstallerBased(join(folder, executable))) return 'was set up by the installer';
  if (!entries.includes('locales') || !hasApp) return 'does not look like an app install directory';
  const isShared =
    [parse(folder).root, homedir(), tmpdir()].includes(folder) ||
    sharedNames.has(basename(folder).toLowerCase());
  if (isShared) return 'is a shared directory';
  const foreign = entries.filter((name) => !isOwn(name, executable)).slice(0, FOREIGN_SHOWN);
  return foreign.length > 0 ? `is not dedicated to the app (found ${foreign.join(', ')})` : '';
}

/** The folder is thrown away as a whole, so it must hold nothing but the program. */
export async function findInstallTarget(
  executablePath: string,
  platform = process.platform,
): Promise<InstallTarget> {
  if (platform === 'darwin') {
    // `X.app/Contents/MacOS/X` lies three steps below `X.app`. The executable is then
    // `Contents/MacOS/X`, a path that must exist in the new bundle too.
    const bundle = dirname(dirname(dirname(executablePath)));
    if (!bundle.endsWith('.app')) {
      throw new Error(`Could not locate running .app bundle from ${executablePath}`);
    }
    return { target: bundle, relaunch: bundle, executable: relative(bundle, executablePath) };
  }
  const target = dirname(executablePath);
  const executable = basename(executablePath);
  const refusal = await refusalOf(target, executable);
  if (refusal) throw new Error(`Refusing to auto-update: ${target} ${refusal}`);
  return { target, relaunch: executablePath, executable };
}

/** Archives often hold their content in a folder or two of its own. */
export async function findPayload(
  extracted: string,
  executable: string,
  platform = process.platform,
): Promise<string> {
  let payload = extracted;
  // An archive with the program in `release/app/` takes two rounds, and the third stops there as
  // it finds several names. The search goes no more than three folders deep.
  for (let depth = 0; depth < DEEPEST_PAYLOAD; depth++) {
    const names = (await readdir(payload)).filter(
      (name) => !name.startsWith('.') && name !== '__MACOSX',
    );
    const bundle = names.find((name) => name.endsWith('.app'));
    const [only] = names;
    // A bundle wins even with files beside it, while another folder is entered only if nothing
    // else lies there.
    const next = bundle ?? (names.length === 1 ? only : undefined);
    if (!next || !(await stat(join(payload, next))).isDirectory()) break;
    payload = join(payload, next);
    // Otherwise the next round could go on into the bundle, down to its `Contents`.
    if (bundle) break;
  }
  if (platform === 'darwin' && !payload.endsWith('.app')) {
    throw new Error(`Update payload is not an .app bundle: ${payload}`);
  }
  // The running program's own name is expected, so a release that renames it ends here, before the
  // swap starts.
  if (!existsSync(join(payload, executable))) {
    throw new Error(
      `Update payload is missing its executable (expected ${executable} in ${basename(payload)})`,
    );
  }
  return payload;
}
