/** Scripts that wait for this program to end, put the new version in its place and start it. */

export interface Swap {
  pid: number;
  target: string;
  relaunch: string;
  /**
   * Path inside `target`; the copy counts as good only if this file is there afterwards.
   */
  executable: string;
  payload: string;
  /** Where the scripts lie; thrown away at the end. */
  staging: string;
}

/**
 * Polls half a second apart, so the wait ends after about 60 seconds; the script then exits before
 * it has moved anything.
 */
const WAITS = 120;
/**
 * Windows only: 20 tries with 19 pauses of half a second between them, about 9.5 seconds.
 */
const MOVES = 20;

/**
 * The suffix is added to the folder's own name, so the log lies beside `staging` and outlives its
 * removal.
 */
export const logOf = ({ staging }: Swap): string => `${staging}-install.log`;
const backupOf = ({ target }: Swap) => `${target}.nimbrel-previous`;

/**
 * Between single quotes sh expands nothing. A quote inside closes the text, stands escaped and
 * opens it again: it's becomes 'it'\''s'.
 */
const forShell = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`;
/** Typographic quotes end a text there as well. */
export const forPowerShell = (text: string) => `'${text.replaceAll(/['‘’‚‛]/g, '$&$&')}'`;

/** `platform` is macOS or a Linux. */
export function posixSwapScript(swap: Swap, platform: NodeJS.Platform): string {
  const isMac = platform === 'darwin';
  const { pid, target, relaunch, executable, payload, staging } = swap;
  // Under `set -e` a failing xattr would end the script before the start, hence `|| true`. On
  // Linux the `&` lets the script go on to remove `staging` while the new program runs.
  const start = isMac
    ? `/usr/bin/xattr -dr com.apple.quarantine "$target" || true
/usr/bin/open "$relaunch"`
    : `"$relaunch" > /dev/null 2>&1 &`;
  // An old backup goes first, because `mv` would otherwise put `target` inside that folder. The
  // copy stands in the `if` condition, where `set -e` does not apply, so a failure reaches the
  // branch that restores the backup.
  return `#!/bin/sh
set -e
exec >> ${forShell(logOf(swap))} 2>&1
target=${forShell(target)}
relaunch=${forShell(relaunch)}
executable=${forShell(executable)}
payload=${forShell(payload)}
backup=${forShell(backupOf(swap))}
echo 'swap starting for pid ${pid}'
waited=0
while kill -0 ${pid} 2> /dev/null; do
  if [ "$waited" -ge ${WAITS} ]; then
    echo 'App is still running; aborting update'
    exit 1
  fi
  waited=$((waited + 1))
  sleep 0.5
done
rm -rf "$backup"
mv "$target" "$backup"
if ${isMac ? '/usr/bin/ditto' : 'cp -a'} "$payload" "$target" && [ -x "$target/$executable" ]; then
  rm -rf "$backup"
else
  echo 'could not install update; restoring previous install'
  rm -rf "$target"
  mv "$backup" "$target"
fi
${start}
rm -rf ${forShell(staging)}
`;
}

/** Without the mark in front, Windows would misread every name that is not English. */
const scriptFile = (text: string) => `\uFEFF${text.replaceAll('\n', '\r\n')}`;

export function windowsSwapScript(swap: Swap): string {
  const { pid, target, relaunch, executable, payload, staging } = swap;
  // `Stop` turns cmdlet errors into exceptions, which the `catch` blocks need. If `target` cannot
  // be moved aside by the last try, the former version is started again.
  return scriptFile(`$ErrorActionPreference = 'Stop'
$target = ${forPowerShell(target)}
$relaunch = ${forPowerShell(relaunch)}
$payload = ${forPowerShell(payload)}
$backup = ${forPowerShell(backupOf(swap))}
function Note($text) {
  try { Add-Content -LiteralPath ${forPowerShell(logOf(swap))} -Value $text } catch {}
}
Note 'swap starting for pid ${pid}'
for ($i = 0; Get-Process -Id ${pid} -ErrorAction SilentlyContinue; $i++) {
  if ($i -ge ${WAITS}) { Note 'app is still running; aborting update'; exit 1 }
  Start-Sleep -Milliseconds 500
}
Note 'app has exited; swapping install'
if (Test-Path -LiteralPath $backup) { Remove-Item -LiteralPath $backup -Recurse -Force }
for ($i = 1; ; $i++) {
  try { Move-Item -LiteralPath $target -Destination $backup; break } catch {
    if ($i -ge ${MOVES}) {
      Note "could not move previous install aside: $_"
      Start-Process -FilePath $relaunch
      exit 1
    }
    Start-Sleep -Milliseconds 500
  }
}
try {
  New-Item -ItemType Directory -Path $target | Out-Null
  Get-ChildItem -LiteralPath $payload -Force | Copy-Item -Destination $target -Recurse -Force
  if (-not (Test-Path -LiteralPath (Join-Path $target ${forPowerShell(executable)}))) {
    throw 'Updated install is missing its executable'
  }
  Remove-Item -LiteralPath $backup -Recurse -Force
} catch {
  Note "could not install update; restoring previous install: $_"
  if (Test-Path -LiteralPath $target) { Remove-Item -LiteralPath $target -Recurse -Force }
  Move-Item -LiteralPath $backup -Destination $target
}
Start-Process -FilePath $relaunch
Remove-Item -LiteralPath ${forPowerShell(staging)} -Recurse -Force
`);
}

export const powerShellFile = [
  '-NoProfile',
  '-NonInteractive',
  '-ExecutionPolicy',
  'Bypass',
  '-File',
] as const;

/** Starts the swap script on its own, so that it outlives this program. */
export function windowsStartScript(swapScript: string, folder: string): string {
  // Start-Process joins its arguments with spaces and adds no quotes, so a path with a space in it
  // needs double quotes of its own to stay one argument.
  const args = [...powerShellFile, `"${swapScript}"`].map(forPowerShell).join(', ');
  return scriptFile(
    `Start-Process -FilePath 'powershell.exe' -WindowStyle Hidden -WorkingDirectory ${forPowerShell(folder)} -ArgumentList ${args}
`,
  );
}
