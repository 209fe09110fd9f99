import { calledTool, type ToolRequestPart, type ToolResponsePart } from '../message.ts';
import { safeHttpUrl } from '../paths.ts';
import { getToolCallStatus } from './toolActivity.ts';

const LINK_TOOLS = new Set(['office_open_link', 'orvane-channels__office_open_link']);
const SHELL_TOOLS = new Set(['shell', 'developer__shell']);
const LONGEST_CONFIRMATION = 20_000;

const BROWSER = String.raw`(?:msedge|chrome|firefox|brave)(?:\.exe)?\s+`;
const LAUNCHER = String.raw`(?:cmd(?:\.exe)?\s+/c\s+)?(?:start|start-process|explorer(?:\.exe)?|open|xdg-open)\s+(?:""\s+)?`;
const ADDRESS = String.raw`"(https?://[^\s"]+)"|'(https?://[^\s']+)'|(https?://[^\s"'&|;<>]+)`;
/** A command that opens one address in a browser and does nothing else. */
const OPEN_COMMAND = new RegExp(`^(?:${LAUNCHER}(?:${BROWSER})?|${BROWSER})(?:${ADDRESS})$`, 'i');

/** Empty for a call that opens no page. */
export function openedUrlOfToolCall(request: ToolRequestPart): string {
  const { name = '', arguments: args } = calledTool(request) ?? {};
  const { url, command } = args ?? {};
  if (LINK_TOOLS.has(name) && typeof url === 'string') return safeHttpUrl(url);
  if (!SHELL_TOOLS.has(name) || typeof command !== 'string') return '';
  return safeHttpUrl(OPEN_COMMAND.exec(command.trim())?.slice(1).join('') ?? '');
}

/** The texts of a result; none unless the call succeeded. */
export function successTexts(response: ToolResponsePart | undefined): string[] {
  if (getToolCallStatus(response, false) !== 'success') return [];
  const content = response?.toolResult.value?.content ?? [];
  return content.flatMap((part) => (part.type === 'text' ? [part.text] : []));
}

function readConfirmation(text: string): string | undefined {
  if (text.length > LONGEST_CONFIRMATION) return undefined;
  try {
    const value = JSON.parse(text);
    const named: unknown[] = [value?.orvanePreviewUrl, value?.data?.orvanePreviewUrl];
    return named.find((url) => typeof url === 'string');
  } catch {
    return undefined;
  }
}

/** The address that a result asks to have shown, or an empty text. */
export function toolPreviewUrl(response: ToolResponsePart | undefined): string {
  const confirmed = successTexts(response).map(readConfirmation);
  return safeHttpUrl(confirmed.find((url) => url !== undefined) ?? '');
}
