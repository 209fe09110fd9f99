import {
  classifyCloudDocLink,
  type CloudDocRef,
  cloudDocServices,
} from '../../../shared/cloudDocs.ts';
import {
  calledTool,
  getToolRequests,
  getToolResponses,
  type Message,
  type ToolCallValue,
  type ToolRequestPart,
  type ToolResponsePart,
} from '../message.ts';
import { openedUrlOfToolCall, successTexts, toolPreviewUrl } from './openedPages.ts';
import { toolShortName } from './toolActivity.ts';

export interface CloudDocLink extends CloudDocRef {
  readonly title: string;
}

type Mention = readonly [url: string, label: string];

const MOST_LINKS = 12;
const LONGEST_TITLE = 140;
const DOCUMENT_APPS = new Set<unknown>(['feishu', 'kdocs', 'wps365', 'tencent-docs']);
const BARE_LINK = /https:\/\/[^\s<>"'`\\()[\]{}，。；、！？”）】》]+/gi;
const MARKDOWN_LINK = /\[([^\]\r\n]*)\]\(<?(https:\/\/[^\s<>)]+)>?(?:\s+"[^"]*")?\)/gi;
const NO_TITLE = /^$|^https?:|^(?:打开|查看|点击|访问)(?:文档|链接)?$/i;

function titleIn(label: string): string | undefined {
  const title = (/《([^》]*)》/.exec(label)?.[1] ?? label).trim().replaceAll('**', '');
  return NO_TITLE.test(title) ? undefined : title.slice(0, LONGEST_TITLE);
}

function scan(text: string, label = ''): Mention[] {
  return (text.match(BARE_LINK) ?? []).map((url) => [url.replace(/[.,;!?]+$/, ''), label]);
}

function writesDocument({ name, arguments: args }: ToolCallValue): boolean {
  const { app, operation } = args;
  const tool = toolShortName(name);
  if (typeof operation === 'string' && /delete|remove|trash/i.test(operation)) return false;
  return tool === 'office_write' || (tool === 'app_write' && DOCUMENT_APPS.has(app));
}

function mentionsOfCall(request: ToolRequestPart, response?: ToolResponsePart): Mention[] {
  const opened = openedUrlOfToolCall(request);
  if (opened) return toolPreviewUrl(response) === opened ? [[opened, '']] : [];
  const tool = calledTool(request);
  if (!tool || !writesDocument(tool)) return [];
  const { title }: { title?: unknown } = tool.arguments['parameters'] ?? {};
  const label = typeof title === 'string' ? title : '';
  return successTexts(response).flatMap((text) => scan(text, label));
}

function mentionsInReply(text: string): Mention[] {
  const links = [...text.matchAll(MARKDOWN_LINK)];
  const labelled = links.map(([, label = '', url = '']): Mention => [url, label]);
  return [...labelled, ...scan(text.replaceAll(MARKDOWN_LINK, ' '))];
}

/** The cloud documents that a turn wrote, opened or named, in the order of their first mention. */
export function collectCloudDocLinks(messages: readonly Message[], reply: string): CloudDocLink[] {
  const responses = new Map(messages.flatMap(getToolResponses).map((part) => [part.id, part]));
  const ofCalls = messages
    .flatMap(getToolRequests)
    .flatMap((request) => mentionsOfCall(request, responses.get(request.id)));
  const links = new Map<string, CloudDocLink>();
  for (const [url, label] of [...ofCalls, ...mentionsInReply(reply)]) {
    const doc = classifyCloudDocLink(url.replaceAll('&amp;', '&'));
    if (!doc) continue;
    const plain = `${cloudDocServices[doc.provider].name} · ${doc.key.split('/').at(-1)}`;
    links.set(doc.key, { ...doc, title: titleIn(label) ?? links.get(doc.key)?.title ?? plain });
  }
  return [...links.values()].slice(0, MOST_LINKS);
}
