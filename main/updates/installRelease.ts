/*
 * Puts a downloaded release in place of the running program. It finds what to replace, checks the
 * signature, unpacks the archive into the staging folder, finds the program in it and starts a
 * script that does the swap. The steps depend on that order: a refused target or a wrong signature
 * ends the update before anything is unpacked. The swap is left to a script because the program is
 * still running when this returns.
 */
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { rm } from '../../agent-server/config/busyFiles.ts';
import { runProcess } from '../lib/childProcesses.ts';
import { findInstallTarget, findPayload } from './installTarget.ts';
import type { DownloadedRelease } from './releaseArchive.ts';
import { isSignedArchive } from './releaseSignature.ts';
import type { ReleaseSource } from './releaseSource.ts';
import {
  forPowerShell,
  posixSwapScript,
  powerShellFile,
  type Swap,
  windowsStartScript,
  windowsSwapScript,
} from './swapScripts.ts';

/**
 * Limits the Windows starter too, not only unpacking.
 */
const EXTRACT_MS = 600_000;

/** A module path of another PowerShell would keep this one from starting. */
const toolEnvironment = (): NodeJS.ProcessEnv =>
  Object.fromEntries(
    Object.entries(process.env).filter(([name]) => name.toLowerCase() !== 'psmodulepath'),
  );

const runTool = (command: string, args: readonly string[]) =>
  runProcess(command, args, { env: toolEnvironment(), timeoutMs: EXTRACT_MS });

async function extract(archive: string, folder: string): Promise<void> {
  // What an earlier try left would make mkdir fail, as it is not called with `recursive`, and
  // could mix old files into the new version.
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder);
  if (process.platform === 'darwin') await runTool('ditto', ['-x', '-k', archive, folder]);
  else if (process.platform !== 'win32')
    await runTool('unzip', ['-q', '-o', archive, '-d', folder]);
  else {
    // The paths become part of the command's text and are quoted for that. With -LiteralPath,
    // brackets in a path are not taken as wildcards.
    const command = `Expand-Archive -LiteralPath ${forPowerShell(archive)} -DestinationPath ${forPowerShell(folder)} -Force`;
    await runTool('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', command]);
  }
}

async function startSwap(swap: Swap): Promise<void> {
  const { staging } = swap;
  if (process.platform === 'win32') {
    const script = join(staging, 'swap-and-relaunch.ps1');
    const starter = join(staging, 'launch-swap.ps1');
    await writeFile(script, windowsSwapScript(swap));
    await writeFile(starter, windowsStartScript(script, dirname(staging)));
    await runTool('powershell.exe', [...powerShellFile, starter]);
    return;
  }
  const script = join(staging, 'swap-and-relaunch.sh');
  await writeFile(script, posixSwapScript(swap, process.platform), { mode: 0o755 });
  // Detached, without pipes and unreferenced, the shell can outlive this program and does not hold
  // up its end.
  spawn('/bin/sh', [script], { detached: true, stdio: 'ignore' }).unref();
}

/** The new version takes this one's place once the caller has ended the program. */
export async function installRelease(
  { archive, folder: staging, version, signature }: DownloadedRelease,
  { publicKey }: ReleaseSource,
  executablePath = process.execPath,
  pid = process.pid,
): Promise<void> {
  if (!existsSync(archive)) {
    throw new Error('Update file not found. Please download the update first.');
  }
  const { target, relaunch, executable } = await findInstallTarget(executablePath);
  if (!(await isSignedArchive(archive, version, signature, publicKey))) {
    throw new Error('The downloaded update does not carry the right signature.');
  }
  const extracted = join(staging, 'extracted');
  await extract(archive, extracted);
  const payload = await findPayload(extracted, executable);
  await startSwap({ pid, target, relaunch, executable, payload, staging });
}
