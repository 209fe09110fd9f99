import type {
  AnyMessage,
  ClientConnection,
  CreateElicitationRequest,
  CreateElicitationResponse,
  RequestPermissionRequest,
  RequestPermissionResponse,
  SessionNotification,
  Stream,
} from '@agentclientprotocol/sdk';
// Must come before the protocol library, whose own checks would be compiled otherwise.
import '../records/zod.ts';
import { client } from '@agentclientprotocol/sdk';
import type { NimbrelAcpClient } from './agentMethods.ts';
import { createNimbrelClient } from './agentMethods.ts';
import type {
  HandOverRequest,
  HandOverResponse,
  NimbrelSessionNotification,
  ProviderDeviceCodeNotification,
  RecipeParamsResponse,
  RequestRecipeParams,
  ScheduledRunsNotification,
} from '../records/notifications.ts';
import {
  handOverRequest,
  nimbrelSessionNotification,
  providerDeviceCodeNotification,
  requestRecipeParams,
  scheduledRunsNotification,
  textChunkNotification,
} from '../records/notifications.ts';

/**
 * What this window answers and takes note of when the agent server speaks first. A question's
 * signal aborts when the agent takes it back or its connection closes.
 */
export interface AcpClientHandlers {
  requestPermission(
    params: RequestPermissionRequest,
    signal: AbortSignal,
  ): Promise<RequestPermissionResponse>;
  createElicitation(
    params: CreateElicitationRequest,
    signal: AbortSignal,
  ): Promise<CreateElicitationResponse>;
  unstable_sessionRecipeRequestParams(
    params: RequestRecipeParams,
    signal: AbortSignal,
  ): Promise<RecipeParamsResponse>;
  unstable_sessionHandOver(params: HandOverRequest, signal: AbortSignal): Promise<HandOverResponse>;
  sessionUpdate(params: SessionNotification): void;
  unstable_sessionUpdate(params: NimbrelSessionNotification): void;
  unstable_providerDeviceCode(params: ProviderDeviceCodeNotification): void;
  unstable_scheduledRuns(params: ScheduledRunsNotification): void;
}

/** The window's handle on its agent server. */
export interface AcpClient {
  readonly connection: ClientConnection;
  /** The agent's own methods beside the standard ones. */
  readonly nimbrel: NimbrelAcpClient;
}

export function buildAcpConnection(stream: Stream, handlers: AcpClientHandlers): AcpClient {
  const connection = client({ name: 'nimbrel' })
    .onRequest('session/request_permission', ({ params, signal }) =>
      handlers.requestPermission(params, signal),
    )
    .onRequest('elicitation/create', ({ params, signal }) =>
      handlers.createElicitation(params, signal),
    )
    .onRequest(
      '_nimbrel/unstable/session/recipe/request-params',
      requestRecipeParams,
      ({ params, signal }) => handlers.unstable_sessionRecipeRequestParams(params, signal),
    )
    .onRequest('_nimbrel/unstable/session/hand-over', handOverRequest, ({ params, signal }) =>
      handlers.unstable_sessionHandOver(params, signal),
    )
    .onNotification('session/update', ({ params }) => handlers.sessionUpdate(params))
    .onNotification('_nimbrel/unstable/session/update', nimbrelSessionNotification, ({ params }) =>
      handlers.unstable_sessionUpdate(params),
    )
    .onNotification(
      '_nimbrel/unstable/providers/authentication/device-code',
      providerDeviceCodeNotification,
      ({ params }) => handlers.unstable_providerDeviceCode(params),
    )
    .onNotification('_nimbrel/unstable/schedules/runs', scheduledRunsNotification, ({ params }) =>
      handlers.unstable_scheduledRuns(params),
    )
    .connect(stream);
  const nimbrel = createNimbrelClient((method, params, signal) =>
    connection.agent.request<unknown>(method, params, signal && { cancellationSignal: signal }),
  );
  return { connection, nimbrel };
}

type TakeUpdate = AcpClientHandlers['sessionUpdate'];

/**
 * Hands a piece of text on without the protocol library, which takes a task of the event loop and
 * two large checks for each message: nearly all that arrives are such pieces. Tells whether it was
 * one.
 */
function takeTextChunk(message: AnyMessage, take: TakeUpdate): boolean {
  if (!('method' in message) || message.method !== 'session/update') return false;
  const { data } = textChunkNotification.safeParse(message.params);
  if (!data) return false;
  try {
    take(data);
  } catch (error) {
    console.error('Error handling notification', error);
  }
  return true;
}

export const connectionLost = () => new Error('与 Orvane 本地服务的连接已断开，请重试。');

/** Making a text frame of a longer one, the browser holds up the window for seconds. */
const LONG_TEXT = 1_000_000;

/**
 * One JSON-RPC message or batch per text frame; our own server also takes bytes. However the socket ends, what arrived before is
 * still read, and every call that waits then fails with the same plain text.
 */
export function openSocketStream(
  url: string,
  takeUpdate: TakeUpdate,
  { takesBytes = false } = {},
): Stream {
  const socket = new WebSocket(url);
  const opened = Promise.withResolvers<void>();
  // Nobody may be writing yet when the socket fails.
  opened.promise.catch(() => undefined);
  socket.addEventListener('open', () => opened.resolve());

  const frames = new ReadableStream<AnyMessage>({
    start(controller) {
      socket.addEventListener('message', ({ data }) => {
        for (const message of [JSON.parse(data)].flat()) controller.enqueue(message);
      });
      socket.addEventListener('close', () => {
        opened.reject(connectionLost());
        controller.close();
      });
    },
  }).getReader();

  const readable = new ReadableStream<AnyMessage>(
    {
      async pull(controller) {
        let frame = await frames.read();
        while (!frame.done && takeTextChunk(frame.value, takeUpdate)) frame = await frames.read();
        if (frame.done) controller.error(connectionLost());
        else controller.enqueue(frame.value);
      },
      cancel: () => socket.close(),
    },
    // Reading ahead would drop the last message when the stream then fails.
    { highWaterMark: 0 },
  );
  const writable = new WritableStream<AnyMessage>({
    async write(message) {
      await opened.promise;
      if (socket.readyState !== WebSocket.OPEN) throw connectionLost();
      const text = JSON.stringify(message);
      socket.send(takesBytes && text.length > LONG_TEXT ? new Blob([text]) : text);
    },
  });
  return { readable, writable };
}
