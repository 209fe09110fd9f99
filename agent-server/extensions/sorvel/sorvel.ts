import { createHash } from 'node:crypto';
import { SORVEL_SECRET_KEY, sorvelPipePath } from '../../../shared/sorvel.ts';
import { extensionName, extensionTimeout, isObject } from '../../config/records.ts';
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
const CATALOG_SECONDS = 10;

const NOT_CONNECTED = '尚未连接Sorvel，请在技能页的Sorvel卡片中连接。';

const list = (value: unknown) => (Array.isArray(value) ? value.filter(isObject) : []);

/** The connection of the secret has ended, or has not been opened again yet. */
function isAbsent(error: unknown): boolean {
  const cause = error instanceof Error ? error.cause : undefined;
  return isObject(cause) && ['ENOENT', 'ECONNREFUSED'].includes(String(cause['code']));
}

/** A tool's result as the site gave it. */
function readOutcome(answer: unknown): ToolOutcome {
  const { content, isError }: JsonObject = isObject(answer) ? answer : {};
  const parts = Array.isArray(content) ? list(content) : [{ text: JSON.stringify(answer) }];
  return {
    content: parts.map((part) => text(shorten(String(part['text'])))),
    failed: isError === true,
  };
}

/**
 * The tools of the site that the user has connected. The core runs them, and asks the user itself
 * before anything is paid. The connection may change, pause or end while a chat is open, so each
 * turn looks anew; without one there are no tools, which is no failure.
 */
export function openSorvel(record: ExtensionRecord, config: ConfigStore): ToolSource {
  const prefix = `${extensionName(record)}__`;
  let tools: ToolDefinition[] = [];

  const ask = async (
    name: string,
    args: JsonObject,
    seconds: number,
    stopped = new AbortController().signal,
  ): Promise<unknown> => {
    const secret = await config.secret(SORVEL_SECRET_KEY);
    if (!secret) throw new Error(NOT_CONNECTED);
    const path = sorvelPipePath(
      createHash('sha256').update(secret).digest('hex'),
      process.platform,
    );
    const { result } = await withinLimit(seconds, stopped, (signal) =>
      askBridge(`${path}|${secret}`, { name, args }, signal),
    ).catch((error: unknown) => {
      throw isAbsent(error) ? new Error(NOT_CONNECTED, { cause: error }) : error;
    });
    return JSON.parse(String(result));
  };

  const readTools = async (): Promise<ToolDefinition[]> => {
    const catalog = await ask('__mcp_catalog', {}, CATALOG_SECONDS);
    return list(isObject(catalog) ? catalog['tools'] : []).map((tool) => ({
      name: prefix + String(tool['name']),
      description: String(tool['description']),
      inputSchema: plainSchema(tool['inputSchema']),
      readOnly: isObject(tool['annotations']) && tool['annotations']['readOnlyHint'] === true,
    }));
  };

  return {
    tools: () => tools,
    async instructions() {
      try {
        tools = await readTools();
        return '';
      } catch (error) {
        tools = [];
        return `The Sorvel tools cannot be used now. Tell the user why when they ask for them: ${messageOf(error)}`;
      }
    },
    async call(name, input, { signal }) {
      const tool = name.slice(prefix.length);
      try {
        return readOutcome(await ask(tool, input, extensionTimeout(record), signal));
      } catch (error) {
        const isRead = tools.find((known) => known.name === name)?.readOnly;
        if (!(error instanceof LostAnswerError) || isRead) return failure(messageOf(error));
        return failure(`${messageOf(error)}结果未知，请先查询任务状态，不要重复提交。`);
      }
    },
    close: () => Promise.resolve(),
  };
}
