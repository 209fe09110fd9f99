import { createHash } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { SORVEL_SECRET_KEY, sorvelPipePath } from '../../../shared/sorvel.ts';
import { extensionName, extensionTimeout } from '../../config/records.ts';
import { isObject } from '../../../shared/jsonObject.ts';
import {
  type ConfigStore,
  type ExtensionRecord,
  type JsonObject,
  messageOf,
  type ToolDefinition,
  type ToolOutcome,
  type ToolSource,
} from '../../contracts.ts';
import { askBridge, LostAnswerError, withinLimit } from '../bridgeClient.ts';
import { shorten } from '../longAnswers.ts';
import { failure, text } from '../ownTools.ts';
import { plainSchema } from '../plainSchema.ts';

/** A site that is away must not hold up a message for longer. */
const FIRST_WAIT_MS = 10_000;
/** The same once its tools are known, or it has been waited for in vain. */
const NEXT_WAIT_MS = 1_000;
const CATALOG_SECONDS = 60;

const NOT_CONNECTED = '尚未连接Sorvel，请在技能页的Sorvel卡片中连接。';

const list = (value: unknown) => (Array.isArray(value) ? value.filter(isObject) : []);

/** The connection of the secret has ended, or has not been opened again yet. */
function isAbsent(error: unknown): boolean {
  const cause = error instanceof Error ? error.cause : undefined;
  return isObject(cause) && ['ENOENT', 'ECONNREFUSED'].includes(String(cause['code']));
}

function readOutcome(answer: unknown): ToolOutcome {
  const { content, isError }: JsonObject = isObject(answer) ? answer : {};
  const parts = Array.isArray(content) ? list(content) : [{ text: JSON.stringify(answer) }];
  return {
    content: parts.map((part) => text(shorten(String(part['text'])))),
    failed: isError === true,
  };
}

async function ask(
  secret: string,
  name: string,
  args: JsonObject,
  seconds: number,
  stopped = new AbortController().signal,
): Promise<unknown> {
  const path = sorvelPipePath(createHash('sha256').update(secret).digest('hex'), process.platform);
  const { result } = await withinLimit(seconds, stopped, (signal) =>
    askBridge(`${path}|${secret}`, { name, args }, signal),
  ).catch((error: unknown) => {
    throw isAbsent(error) ? new Error(NOT_CONNECTED, { cause: error }) : error;
  });
  return JSON.parse(String(result));
}

/** What a connection offers. Reading it anew goes on in the background when it takes long. */
class Catalog {
  readonly secret: string;
  tools: JsonObject[] = [];
  problem = '站点没有及时应答，稍后会自动重试。';
  #reading: Promise<void> | undefined;
  #isSlow = false;

  constructor(secret: string) {
    this.secret = secret;
  }

  async #read(): Promise<void> {
    try {
      const catalog = await ask(this.secret, '__mcp_catalog', {}, CATALOG_SECONDS);
      this.tools = list(isObject(catalog) ? catalog['tools'] : []);
      this.problem = '';
    } catch (error) {
      this.tools = [];
      this.problem = messageOf(error);
    }
    this.#reading = undefined;
  }

  async refresh(): Promise<void> {
    this.#reading ??= this.#read();
    const isPatient = !this.#isSlow && this.tools.length === 0;
    const waited = sleep(isPatient ? FIRST_WAIT_MS : NEXT_WAIT_MS, true, { ref: false });
    this.#isSlow = (await Promise.race([this.#reading, waited])) === true;
  }
}

/** All chats of this program share the catalogue of the connection that was used last. */
let catalog: Catalog | undefined;

/**
 * The tools of the site that the user has connected. The core runs them, and asks the user itself
 * before anything is paid. The connection may change, pause or end while a chat is open, so each
 * turn looks anew; without one there are no tools, which is no failure.
 */
export function openSorvel(record: ExtensionRecord, config: ConfigStore): ToolSource {
  const prefix = `${extensionName(record)}__`;
  let tools: ToolDefinition[] = [];

  const toDefinition = (tool: JsonObject): ToolDefinition => ({
    name: prefix + String(tool['name']),
    description: String(tool['description']),
    inputSchema: plainSchema(tool['inputSchema']),
    readOnly: isObject(tool['annotations']) && tool['annotations']['readOnlyHint'] === true,
  });

  /** Answers why there are no tools. */
  const readTools = async (): Promise<string> => {
    const secret = await config.secret(SORVEL_SECRET_KEY);
    if (!secret) {
      tools = [];
      return NOT_CONNECTED;
    }
    if (catalog?.secret !== secret) catalog = new Catalog(secret);
    const current = catalog;
    await current.refresh();
    tools = current.tools.map(toDefinition);
    return current.problem;
  };

  return {
    tools: () => tools,
    async instructions() {
      const problem = await readTools();
      if (!problem) return '';
      return `The Sorvel tools cannot be used now. Tell the user why when they ask for them: ${problem}`;
    },
    async call(name, input, { signal }) {
      const tool = name.slice(prefix.length);
      try {
        const secret = await config.secret(SORVEL_SECRET_KEY);
        if (!secret) return failure(NOT_CONNECTED);
        return readOutcome(await ask(secret, tool, input, extensionTimeout(record), signal));
      } catch (error) {
        const isRead = tools.find((known) => known.name === name)?.readOnly;
        if (!(error instanceof LostAnswerError) || isRead) return failure(messageOf(error));
        return failure(`${messageOf(error)}结果未知，请先查询任务状态，不要重复提交。`);
      }
    },
    close: () => Promise.resolve(),
  };
}
