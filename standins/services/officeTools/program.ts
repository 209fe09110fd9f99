/** What the doubles of the makers' tools run: `program.ts <folder> <tool> <arguments…>`. */
import { randomBytes } from 'node:crypto';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type DocumentCommands, type OfficeToolName, officeTools } from './contract.ts';
import { runKdocsDocuments } from './kdocsDocuments.ts';
import { runLarkDocuments } from './larkDocuments.ts';
import { runWps365Documents } from './wps365Documents.ts';

const LOOK_AGAIN_MS = 100;

const documents: Record<OfficeToolName, DocumentCommands> = {
  feishu: runLarkDocuments,
  kdocs: runKdocsDocuments,
  wps365: runWps365Documents,
};

/**
 * The first two entries of `argv` are the runtime and this program. The rest comes in the order in
 * which `pack` in officeTool.ts writes it, followed by the caller's own arguments.
 */
const [folder = '', name = '', ...args] = process.argv.slice(2);
const tool = name as OfficeToolName;
const { origin, profileVariable } = officeTools[tool];
const command = args.join(' ');

/**
 * A tool without such a variable keeps its login in the common folder. The others have one login
 * for each profile directory, and refuse to start when the variable is not set.
 */
const profile = profileVariable ? process.env[profileVariable] : folder;
if (!profile) throw new Error(`${profileVariable} is missing`);
mkdirSync(profile, { recursive: true });
/**
 * Only the existence of this file says that the user is signed in; its content is never read.
 */
const loginFile = join(profile, `${tool}-login`);

const call = { tool, args, pid: process.pid, variables: Object.keys(process.env) };
// One line of JSON for each start, written before the command runs, so that failed and waiting
// starts are listed too.
appendFileSync(join(folder, 'calls'), `${JSON.stringify(call)}\n`);

/** Names the maker's page and waits until the user has agreed there. */
async function waitForAgreement(): Promise<void> {
  // Eight bytes give 16 hexadecimal digits, the only form that the agreement page accepts.
  // Agreeing there creates a file of this name, for which the loop below looks without a time
  // limit.
  const code = randomBytes(8).toString('hex');
  console.log(`请在浏览器中打开以下链接：\n${origin}/auth/device?code=${code}\n等待确认…`);
  while (!existsSync(join(folder, 'agreed', code))) await sleep(LOOK_AGAIN_MS);
}

/**
 * For `kdocs` and `feishu` a missing login is an ordinary answer, while `wps365` fails with exit
 * code 1.
 */
function checkLogin(): string {
  const isSignedIn = existsSync(loginFile);
  if (tool === 'kdocs') return JSON.stringify({ authenticated: isSignedIn });
  if (tool === 'feishu') {
    const missing = { available: false, status: 'missing', message: 'no user logged in' };
    const user = isSignedIn ? { available: true, status: 'valid' } : missing;
    return JSON.stringify({ identities: { bot: { available: true, status: 'valid' }, user } });
  }
  if (!isSignedIn) throw new Error('login required');
  return JSON.stringify({ name: '演示用户' });
}

/** What the user has not granted, as a test has written it down. */
function readRefusal(): string {
  const file = join(folder, 'refused');
  return existsSync(file) ? readFileSync(file, 'utf8') : '';
}

async function run(): Promise<string> {
  if (command.startsWith('config init')) {
    await waitForAgreement();
    return '配置完成。';
  }
  if (command.startsWith('auth login')) {
    await waitForAgreement();
    const refused = readRefusal();
    // A refusal of `all` leaves no login. Any other refusal signs the user in and still ends in an
    // error that names what is missing.
    if (refused !== 'all') writeFileSync(loginFile, '');
    if (refused) throw new Error(`missing scope: ${refused}`);
    return '登录成功。';
  }
  if (command === 'auth logout') {
    rmSync(loginFile, { force: true });
    return '已退出登录。';
  }
  if (command.startsWith('auth status') || command.startsWith('user me')) return checkLogin();
  // The commands above must work without a login, so this check has to stay below them.
  if (!existsSync(loginFile)) throw new Error('login required');
  return documents[tool]({ args, folder });
}

try {
  const output = await run();
  if (output) console.log(output);
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  // Setting the code, and not calling `process.exit`, lets pending output be written first.
  process.exitCode = 1;
}
