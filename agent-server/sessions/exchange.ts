import { z } from 'zod';
import type { JsonObject, ToolContent } from '../contracts.ts';
import {
  type Message,
  type MessageMetadata,
  type MessagePart,
  contentsOf,
  nowInSeconds,
  textOf,
} from './messages.ts';
import type { NewSession, Session } from './sessionStore.ts';
import { isoTime } from './sessionInfo.ts';
import { splitToolName } from './sessionExtensions.ts';
import { titleFrom, visibleText } from './visibleText.ts';

/** The form of sessions outside the database: windows read it, and other programs hand it in. */

function exportedPart(part: MessagePart): JsonObject {
  switch (part.type) {
    case 'image': {
      // Where the file lies is nobody else's business, nor use.
      const { _meta, ...picture } = part;
      return picture;
    }
    case 'thinking': {
      const { text: thinking, signature = '', extras } = part;
      return { type: 'thinking', thinking, signature, extras };
    }
    case 'notice': {
      const { text: msg, creditsExhausted, failure } = part;
      const kind = creditsExhausted ? 'creditsExhausted' : 'inlineMessage';
      const { url: top_up_url, provider, isOfTeam } = creditsExhausted ?? {};
      const data = creditsExhausted && { data: { top_up_url, provider, isOfTeam } };
      return { type: 'systemNotification', notificationType: kind, msg, failure, ...data };
    }
    case 'tool_call':
      return {
        type: 'toolRequest',
        id: part.id,
        toolCall: { status: 'success', value: { name: part.name, arguments: part.input } },
        metadata: { title: part.title, kind: part.kind, extensionName: part.extension },
        extras: part.extras,
      };
    case 'tool_result': {
      const { structured, meta, appResource } = part;
      return {
        type: 'toolResponse',
        id: part.callId,
        toolResult: {
          status: 'success',
          value: {
            content: contentsOf(part.content),
            isError: part.failed,
            ...(structured && { structuredContent: structured }),
            ...((meta || appResource) && {
              _meta: { ...meta, ...(appResource && { ui: { resourceUri: appResource } }) },
            }),
          },
        },
        metadata: {
          toolName: part.name,
          title: part.title,
          kind: part.kind,
          status: part.stopped ? 'cancelled' : part.failed ? 'failed' : 'completed',
          extensionName: part.extension,
          content: part.content,
        },
      };
    }
    default:
      return part;
  }
}

export function exportJson(session: Session, messages: readonly Message[]): string {
  return JSON.stringify(
    {
      id: session.id,
      name: session.name,
      user_set_name: session.userSetName,
      working_dir: session.workingDir,
      created_at: isoTime(session.createdAt),
      updated_at: isoTime(session.updatedAt),
      session_type: session.type,
      parent_session_id: session.parentId ?? null,
      provider_name: session.provider,
      model_config: { model_name: session.model },
      extension_data: session.extensionData,
      message_count: messages.length,
      conversation: messages.map(({ id, role, created, parts, metadata }) => ({
        id,
        role,
        created,
        content: parts.map(exportedPart),
        metadata,
      })),
    },
    undefined,
    2,
  );
}

function markdownPart(message: Message, part: MessagePart): string {
  switch (part.type) {
    case 'text':
      return message.role === 'user' ? visibleText(part.text) : part.text.trim();
    case 'image':
      return '*（图片）*';
    case 'tool_call':
      return `*（步骤：${part.title.replace(/\s+/g, ' ')}）*`;
    case 'notice':
      return `> ${part.text}`;
    default:
      return '';
  }
}

export function exportMarkdown(session: Session, messages: readonly Message[]): string {
  const sections = [`# ${session.name || '未命名会话'}`];
  let speaker = '';
  for (const message of messages) {
    if (!message.metadata.userVisible) continue;
    const text = message.parts.map((part) => markdownPart(message, part)).filter(Boolean);
    if (text.length === 0) continue;
    if (message.role !== speaker) sections.push(message.role === 'user' ? '## 我' : '## Orvane');
    speaker = message.role;
    sections.push(...text);
  }
  return `${sections.join('\n\n')}\n`;
}

const looseRecord = z.record(z.string(), z.unknown());
const text = z.object({ type: z.literal('text'), text: z.string() });
const image = z.object({ type: z.literal('image'), data: z.string(), mimeType: z.string() });
const partRecord = z.discriminatedUnion('type', [
  text,
  image,
  z.object({
    type: z.literal('thinking'),
    thinking: z.string(),
    signature: z.string().optional(),
    extras: looseRecord.optional(),
  }),
  z.object({
    type: z.literal('systemNotification'),
    msg: z.string(),
    notificationType: z.string().optional(),
    failure: z.enum(['model', 'other']).optional().catch(undefined),
    data: z
      .object({
        top_up_url: z.string().optional(),
        provider: z.string().optional(),
        isOfTeam: z.literal(true).optional().catch(undefined),
      })
      .optional()
      .catch(undefined),
  }),
  z.object({
    type: z.literal('toolRequest'),
    id: z.string(),
    toolCall: z.object({
      value: z.object({ name: z.string(), arguments: looseRecord.default({}) }),
    }),
    metadata: z.object({ title: z.string(), kind: z.string() }).partial().optional(),
    extras: looseRecord.optional(),
  }),
  z.object({
    type: z.literal('toolResponse'),
    id: z.string(),
    toolResult: z.object({
      value: z.object({
        content: z.array(looseRecord).default([]),
        isError: z.boolean().default(false),
        structuredContent: looseRecord.optional(),
      }),
    }),
    metadata: z
      .object({ toolName: z.string(), title: z.string(), kind: z.string(), status: z.string() })
      .partial()
      .optional(),
  }),
]);

/** No date can be made of a later time, and the list of sessions shows one. */
const LATEST_TIME_S = 8.64e12;

const messageRecord = z.object({
  id: z.string().min(1).optional(),
  role: z.enum(['user', 'assistant']),
  created: z.number().int().nonnegative().max(LATEST_TIME_S).default(nowInSeconds),
  content: z.array(z.unknown()),
  metadata: z
    .object({
      userVisible: z.boolean().default(true),
      agentVisible: z.boolean().default(true),
      foreign: z.literal(true).optional().catch(undefined),
      summaryUpTo: z.string().optional().catch(undefined),
      // Who answered: its thinking and extras go back to that provider alone.
      inference: z
        .object({ provider: z.string(), requestedModel: z.string() })
        .optional()
        .catch(undefined),
    })
    .default({ userVisible: true, agentVisible: true }),
});

const time = z.iso.datetime({ offset: true }).transform((value) => Date.parse(value));
const sessionRecord = z.object({
  name: z.string().default(''),
  user_set_name: z.boolean().default(false),
  working_dir: z.string().min(1),
  created_at: time.optional(),
  updated_at: time.optional(),
  provider_name: z.string().nullish(),
  model_config: z.object({ model_name: z.string() }).nullish(),
  extension_data: looseRecord.default({}),
  conversation: z.array(messageRecord),
});

/** Kinds of parts that nobody here knows are passed over. */
function importedPart(value: unknown): MessagePart[] {
  const parsed = partRecord.safeParse(value);
  if (!parsed.success) return [];
  const part = parsed.data;
  switch (part.type) {
    case 'thinking': {
      const { thinking, signature, extras } = part;
      return [
        {
          type: 'thinking',
          text: thinking,
          ...(signature && { signature }),
          ...(extras && { extras }),
        },
      ];
    }
    case 'systemNotification': {
      const { msg: text, notificationType, data, failure } = part;
      const notice = { type: 'notice' as const, text, ...(failure && { failure }) };
      if (notificationType !== 'creditsExhausted') return [notice];
      const { top_up_url: url, provider, isOfTeam } = data ?? {};
      const creditsExhausted = {
        ...(provider && { provider }),
        ...(url && { url }),
        ...(isOfTeam && { isOfTeam }),
      };
      return [{ ...notice, creditsExhausted }];
    }
    case 'toolRequest': {
      const { name, arguments: input } = part.toolCall.value;
      const { title = name, kind = 'other' } = part.metadata ?? {};
      const { extension } = splitToolName(name);
      const { id, extras } = part;
      return [
        { type: 'tool_call', id, input, name, extension, title, kind, ...(extras && { extras }) },
      ];
    }
    case 'toolResponse': {
      const { content, isError, structuredContent } = part.toolResult.value;
      const { toolName: name = '', title = name, kind = 'other' } = part.metadata ?? {};
      const entries: ToolContent[] = content.map((entry) => ({ type: 'content', content: entry }));
      return [
        {
          type: 'tool_result',
          callId: part.id,
          content: entries,
          failed: isError,
          ...(part.metadata?.status === 'cancelled' && { stopped: true }),
          ...(structuredContent && { structured: structuredContent }),
          name,
          extension: splitToolName(name).extension,
          title,
          kind,
        },
      ];
    }
    default:
      return [part];
  }
}

export interface ImportedSession {
  values: Omit<NewSession, 'mode' | 'provider' | 'model'>;
  provider?: string;
  model?: string;
  messages: Message[];
}

function readRecord(input: string) {
  try {
    return sessionRecord.parse(JSON.parse(input));
  } catch (error) {
    throw new Error('无法导入：内容不是导出的会话，或者已损坏。', { cause: error });
  }
}

/**
 * Reads an exported session. It becomes a new one, as windows take a deleted id for gone for good.
 * How freely it may act is never taken from the text.
 */
export function readImport(input: string): ImportedSession {
  const record = readRecord(input);
  const seen = new Set<string>();
  const messages = record.conversation.map(({ id, role, created, content, metadata }, index) => {
    const fresh = id !== undefined && !seen.has(id) ? id : `msg_imported_${index}`;
    seen.add(fresh);
    const { foreign, summaryUpTo, inference, ...visibility } = metadata;
    const kept: MessageMetadata = {
      ...visibility,
      ...(foreign && { foreign }),
      ...(summaryUpTo && { summaryUpTo }),
      ...(inference && { inference }),
    };
    return { id: fresh, role, created, parts: content.flatMap(importedPart), metadata: kept };
  });
  const first = messages.find(({ role }) => role === 'user');
  return {
    values: {
      name: record.name || (first ? titleFrom(textOf(first)) : ''),
      userSetName: record.user_set_name,
      workingDir: record.working_dir,
      type: 'user',
      ...(record.created_at !== undefined && { createdAt: record.created_at }),
      ...(record.updated_at !== undefined && { updatedAt: record.updated_at }),
      extensionData: record.extension_data,
    },
    ...(record.provider_name && { provider: record.provider_name }),
    ...(record.model_config && { model: record.model_config.model_name }),
    messages,
  };
}
