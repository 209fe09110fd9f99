import { isObject, type JsonObject } from '../../shared/jsonObject.ts';
import { ClientRegistry, isClientId } from './clientRegistry.ts';
import { isAccountTool } from './knowledge/accountTools.ts';

export interface KnowledgeTools {
  search(query: unknown): Promise<unknown[]>;
  /** Reads a video attachment; the window that owns it judges the arguments. */
  video(request: JsonObject): Promise<unknown>;
  /** Counts the account switches: work begun for one account never ends in another. */
  revision(): number;
  /**
   * Runs a library or enterprise tool for the account that was signed in at `revision`. Nobody is
   * asked on behalf of an agent that `gaveUp`.
   */
  request(
    revision: number,
    method: string,
    args: JsonObject,
    gaveUp: AbortSignal,
  ): Promise<unknown>;
}

/** Answers what agent servers ask over the knowledge bridge, and remembers who registered. */
export function knowledgeRequestHandler(
  tools: KnowledgeTools,
): (request: unknown, gaveUp: AbortSignal) => Promise<unknown> {
  const clients = new ClientRegistry();
  return async (request, gaveUp) => {
    if (!isObject(request)) return { hits: await tools.search(request) };
    const { client, method, args } = request;
    if (method === 'native_video') return readNativeVideo(tools, request);
    if (!isClientId(client)) throw new Error('资料库工具会话无效。');
    const revision = tools.revision();
    if (method === 'register') {
      clients.register(client, revision);
      return { result: { ready: true } };
    }
    if (!clients.isBound(client, revision)) {
      throw new Error('账号已变化，请重新打开对话。');
    }
    if (method === 'video_read' && isObject(args)) {
      const { id, mode, start, end, count } = args;
      return { result: await tools.video({ id, mode, start, end, count }) };
    }
    if (!isAccountTool(method) || !isObject(args)) {
      throw new Error('未知的资料库工具或参数无效。');
    }
    return { result: await tools.request(revision, method, args, gaveUp) };
  };
}

async function readNativeVideo(tools: KnowledgeTools, { id, model }: JsonObject): Promise<unknown> {
  if (typeof id !== 'string' || typeof model !== 'string' || !model) {
    throw new Error('原视频请求无效。');
  }
  return tools.video({ id, nativeModel: model });
}
