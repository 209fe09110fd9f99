/**
 * Playwright explains its tools at length, and each request pays for every word. What is not named
 * here stays as it is, so that a tool of a later version still explains itself.
 */
import type { Tool } from '@modelcontextprotocol/client';
import { isObject } from '../../../shared/jsonObject.ts';
import type { JsonObject } from '../../contracts.ts';

const tools: Record<string, string> = {
  browser_console_messages: 'Console messages of the page',
  browser_drop: 'Drop files or data onto an element, as if from outside the page',
  browser_emulate_media: 'Show the page as in dark mode or in print',
  browser_evaluate: 'Run JavaScript in the page',
  browser_file_upload: 'Answer an open file chooser; without paths it is cancelled',
  browser_find: 'Search the snapshot of the page: cheaper than reading all of it',
  browser_handle_dialog: 'Answer an open dialog',
  browser_network_request: 'Read one request of browser_network_requests, or a part of it',
  browser_network_requests: 'Numbered list of the requests since the page was loaded',
  browser_snapshot: 'Read the page: its elements with their refs',
  browser_take_screenshot: 'Take a picture of the page. To act on it, use browser_snapshot.',
  browser_wait_for: 'Wait for a text to come or go, or for some seconds',
};

/** What these arguments mean in every tool. Without a text the name says enough. */
const fields: Record<string, string> = {
  accept: '',
  action: '',
  all: 'Since the start of the session',
  button: '',
  colorScheme: '',
  data: 'Text by MIME type',
  depth: '',
  doubleClick: '',
  element: 'What it is, for the user',
  endElement: '',
  endTarget: '',
  fields: '',
  filename: 'Write the result to this file',
  filter: 'Regular expression for the address',
  format: '',
  fullPage: 'Also what must be scrolled to',
  function: '() => {…}, or (element) => {…} with a target',
  height: '',
  index: '',
  key: 'Such as ArrowLeft or a',
  level: '',
  media: '',
  modifiers: '',
  name: '',
  part: '',
  paths: 'Absolute',
  promptText: '',
  regex: '',
  slowly: 'Key by key',
  startElement: '',
  startTarget: '',
  static: 'Pictures, fonts and scripts too',
  submit: 'Press Enter after it',
  target: 'Its ref, or a selector',
  text: '',
  textGone: '',
  time: 'Seconds, 30 at most',
  type: '',
  url: '',
  value: 'For a checkbox true or false, for a list the text of the option',
  values: '',
  width: '',
};

/** The usual value serves a model. Playwright goes on taking them. */
const SELDOM = new Set([
  'boxes',
  'contrast',
  'forcedColors',
  'isolatedContext',
  'maxResults',
  'omitBackground',
  'reducedMotion',
  'scale',
]);

function shorten(schema: JsonObject): JsonObject {
  const { properties, required, items } = schema;
  if (isObject(items)) return { ...schema, items: shorten(items) };
  if (!isObject(properties)) return schema;
  const kept = Object.entries(properties).filter(([name]) => !SELDOM.has(name));
  const described = kept.map(([name, field]) => {
    if (!isObject(field)) return [name, field] as const;
    const { description, ...rest } = shorten(field);
    const text = fields[name] ?? description;
    return [name, text ? { ...rest, description: text } : rest] as const;
  });
  // Playwright names what has a usual value among what is required.
  const needed = (name: unknown) => {
    const field = properties[String(name)];
    return !isObject(field) || !('default' in field);
  };
  return {
    ...schema,
    properties: Object.fromEntries(described) as JsonObject,
    ...(Array.isArray(required) && { required: required.filter(needed) }),
  };
}

export function shortTool(tool: Tool): Tool {
  const description = tools[tool.name] ?? tool.description;
  return { ...tool, description, inputSchema: { ...shorten(tool.inputSchema), type: 'object' } };
}
