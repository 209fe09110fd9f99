import { isUserAudience, screenshotPathFromToolCall } from '../../agent/activity/fileChanges.ts';
import {
  calledTool,
  getToolRequests,
  getToolResponses,
  type Message,
  type ToolResultContent,
} from '../../agent/message.ts';
import { getToolCallStatus } from '../../agent/activity/toolActivity.ts';

type ImageContent = Extract<ToolResultContent, { type: 'image' }>;

/** An image that a tool made or took. */
export type GeneratedImage = ImageContent & {
  /** The tool call that brought it. */
  readonly requestId: string;
  readonly filePath?: string | undefined;
  readonly screenshot: boolean;
};

const SAVED_AS = '图片已保存：';

const isImage = (item: ToolResultContent): item is ImageContent =>
  item.type === 'image' && typeof item.data === 'string' && item.mimeType.startsWith('image/');

/** The images that the tools of a turn gave to the user, in their order. */
export function collectGeneratedImages(messages: readonly Message[]): GeneratedImage[] {
  /** The path of each tool call's picture; it is empty for a generated image. */
  const screenshots = new Map<string, string>();
  const images: GeneratedImage[] = [];
  for (const message of messages) {
    for (const request of getToolRequests(message)) {
      const call = calledTool(request);
      const path = call && screenshotPathFromToolCall(call.name, call.arguments);
      if (call?.name.endsWith('generate_image')) screenshots.set(request.id, '');
      else if (path) screenshots.set(request.id, path);
    }
    for (const response of getToolResponses(message)) {
      const screenshot = screenshots.get(response.id);
      const result = response.toolResult.value;
      if (screenshot === undefined || getToolCallStatus(response, false) !== 'success') continue;
      const items = result?.content.filter(isUserAudience) ?? [];
      const saved = items.find((item) => item.type === 'text' && item.text.startsWith(SAVED_AS));
      const savedPath = saved?.type === 'text' && saved.text.slice(SAVED_AS.length).trim();
      const filePath = screenshot || savedPath || undefined;
      images.push(
        ...items.filter(isImage).map((item) => ({
          ...item,
          requestId: response.id,
          filePath,
          screenshot: !!screenshot,
        })),
      );
    }
  }
  return images;
}
