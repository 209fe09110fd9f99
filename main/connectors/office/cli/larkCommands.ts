/** Runs the commands of the Lark program, each in a fresh folder of its own. */
import { mkdir, mkdtemp, readdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { app } from 'electron';
import { rm, rmdir } from '../../../../agent-server/config/busyFiles.ts';
import type { JsonObject } from '../../../../shared/jsonObject.ts';
import type { OfficeTool } from '../officeTool.ts';
import { type CliRunner, describeCommand, type PreparedCall } from './cliConnector.ts';
import { type LarkCommand, larkCommandTable } from './larkCommandTable.ts';
import { assertPlainValue } from './parameterChecks.ts';

/**
 * commandLine compares this with the length of the arguments joined by single spaces, so a line of
 * exactly 28,000 characters still passes.
 */
const LONGEST_COMMAND_LINE = 28_000;

/** These work on a whole folder of this computer. */
const workspaceCommands = [
  'docs +script',
  'drive +sync',
  'drive +push',
  'drive +pull',
  'drive +status',
];

const commands = new Map(
  [...larkCommandTable].filter(([name]) => !workspaceCommands.includes(name)),
);

/** What the application decides itself, or what reaches beyond the call's own folder. */
const ownFlags = new Set([
  'as',
  'yes',
  'from-clipboard',
  'overwrite',
  'delete-local',
  'dry-run',
  'profile',
  'help',
  'jq',
  'output-dir',
]);

/** What the installed program has told of the commands whose flags the table lacks. */
const learnedFlags = new Map<string, readonly string[]>();

/**
 * The table goes before what was learned, and an empty list in the table still counts as known.
 * Undefined means that neither source has the command, which makes learnLarkFlags ask the program.
 * Since own flags are dropped here, the schema and the check in commandLine agree on what a caller
 * may pass.
 */
function findFlags(name: string): readonly string[] | undefined {
  const flags = commands.get(name)?.flags ?? learnedFlags.get(name);
  return flags?.filter((flag) => !ownFlags.has(flag));
}

const isFileFlag = (flag: string) => flag === 'file' || flag === 'image';

/**
 * A risk of 'read' is not enough: a command that makes a file here or takes one also counts as a
 * write, so 'docs +media-download' is one. For a command missing from the table's flags, the
 * answer can change once its flags are learned.
 */
function isWrite(name: string, { risk }: LarkCommand): boolean {
  const makesFile = /download|export|screenshot|media-preview|version-get/.test(name);
  return risk !== 'read' || makesFile || (findFlags(name)?.some(isFileFlag) ?? false);
}

function schemaOf(name: string): JsonObject {
  const flags = findFlags(name);
  if (!flags) return { type: 'object' };
  const file = { type: 'string', description: '本地绝对路径，客户端读取获准文件' };
  const properties = flags.map((flag) => [flag, isFileFlag(flag) ? file : {}] as const);
  return {
    type: 'object',
    properties: Object.fromEntries(properties),
    additionalProperties: false,
  };
}

export const larkCommandTools = (): OfficeTool[] =>
  [...commands].map(([name, command]) => ({
    name,
    description: describeCommand(name, command.description),
    inputSchema: schemaOf(name),
    write: isWrite(name, command),
  }));

/** Flags stand at the start of their lines, perhaps behind a short form. */
const flagLines = /^\s+(?:-\w, ?)?--([a-z\d][\w-]*)/gm;

export async function readLarkUsage(name: string, { run }: CliRunner): Promise<string> {
  const usage = await run([...name.split(' '), '--help']);
  // A line such as "  -o, --output string" yields "output", while a flag mentioned in the middle
  // of a description is skipped. When nothing matches, nothing is stored, and the next call asks
  // the program again.
  const flags = [...usage.matchAll(flagLines)].flatMap(([, flag]) => flag ?? []);
  if (flags.length > 0) learnedFlags.set(name, flags);
  return usage;
}

/**
 * This has to finish before prepareLarkCommand, which takes unknown flags for an empty list and
 * would then refuse each parameter.
 */
export async function learnLarkFlags(name: string, runner: CliRunner): Promise<void> {
  if (commands.has(name) && !findFlags(name)) await readLarkUsage(name, runner);
}

const outputNames = new Set(['output', 'output-name', 'output-path', 'file-name']);
/**
 * Letters of any script pass, as in "周会 录音（1）.txt". A slash, a leading dot, or a dot or space at
 * the end does not, so "../a.txt" and ".bashrc" are refused.
 */
const plainFileName = /^(?!\.)[\p{L}\p{N} _()（）.-]{1,160}(?<![. ])$/u;

function flagValue(flag: string, value: unknown): string {
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  assertPlainValue(text);
  if (outputNames.has(flag) && !plainFileName.test(text)) {
    throw new Error('输出文件名只能是单个文件名。');
  }
  return text;
}

/**
 * Each flag and its value form one argument, so a value that begins with a dash cannot be read as
 * another flag. The value given for a file flag is never passed on; uploadPath takes its place.
 */
function commandLine(name: string, parameters: JsonObject, uploadPath?: string): string[] {
  const command = commands.get(name);
  if (!command) throw new Error('未知的飞书文档操作。');
  const allowed = findFlags(name) ?? [];
  const flags = Object.entries(parameters).map(([flag, value]) => {
    if (!allowed.includes(flag)) throw new Error(`该命令不支持参数 ${flag}`);
    if (!isFileFlag(flag)) return `--${flag}=${flagValue(flag, value)}`;
    if (!uploadPath) throw new Error('请先选择要发送的本地文件。');
    return `--${flag}=${uploadPath}`;
  });
  const isDangerous = command.risk === 'high-risk-write';
  const args = [...name.split(' '), '--as=user', ...flags, ...(isDangerous ? ['--yes'] : [])];
  if (args.join(' ').length > LONGEST_COMMAND_LINE) {
    throw new Error('飞书参数过长，请分段提交。');
  }
  return args;
}

const exporting =
  /download|export|preview|screenshot|version-get|transcript|minutes \+detail|drive \+cover|base \+record-(?:get|list|search)/;

/** What a command exports is for the user to find. */
async function makeFolder(name: string, parameters: JsonObject): Promise<string> {
  const exports =
    exporting.test(name) || Object.keys(parameters).some((flag) => flag.startsWith('output'));
  const parent = exports ? join(app.getPath('documents'), 'Orvane', 'Exports') : tmpdir();
  await mkdir(parent, { recursive: true });
  return mkdtemp(join(parent, 'Orvane-'));
}

async function listFiles(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
}

export function prepareLarkCommand(
  name: string,
  parameters: JsonObject,
  { run, assertActive }: CliRunner,
): PreparedCall {
  const sendsFile = (parameters['file'] ?? parameters['image'] ?? undefined) !== undefined;
  // The line is built once only to throw early, before the user is asked or a folder is made. The
  // name used here may be shorter than the real one, so the length is checked again when the
  // command runs.
  commandLine(name, parameters, sendsFile ? './file.jpeg' : undefined);
  return async (upload) => {
    const folder = await makeFolder(name, parameters);
    // The service shows the file under this name.
    const copy = upload?.name;
    try {
      if (copy) await writeFile(join(folder, copy), upload.bytes, { flag: 'wx', mode: 0o600 });
      assertActive();
      const result = await run(commandLine(name, parameters, copy && `./${copy}`), folder);
      // The copy has to go before the folder is listed, or it would be reported as something the
      // command made. The removal in the finally block covers a failed run, and force lets it pass
      // when the copy is already gone.
      if (copy) await rm(join(folder, copy), { force: true });
      const files = await listFiles(folder);
      return files.length > 0 ? { result, files } : result;
    } finally {
      if (copy) await rm(join(folder, copy), { force: true });
      // What the command has made stays for the user.
      await rmdir(folder).catch(() => undefined);
    }
  };
}
