import type { AnyMessage, ClientConnection, Stream } from '@agentclientprotocol/sdk';
import type {
  CreateElicitationRequest,
  CreateElicitationResponse,
  RequestPermissionRequest,
  RequestPermissionResponse,
  SessionNotification,
} from '@agentclientprotocol/sdk';
import { client } from '@agentclientprotocol/sdk';
import type { NimbrelAcpClient } from './agentMethods.ts';
import { createNimbrelClient } from './agentMethods.ts';
import type {
  NimbrelSessionNotification,
  ProviderDeviceCodeNotification,
  RecipeParamsResponse,
  RequestRecipeParams,
} from './records/notifications.ts';
import {
  nimbrelSessionNotification,
  providerDeviceCodeNotification,
  requestRecipeParams,
} from './records/notifications.ts';

/** What this window answers and takes note of when the agent server speaks first. */
export interface AcpClientHandlers {
  requestPermission(params: RequestPermissionRequest): Promise<RequestPermissionResponse>;
  createElicitation(params: CreateElicitationRequest): Promise<CreateElicitationResponse>;
  unstable_sessionRecipeRequestParams(params: RequestRecipeParams): Promise<RecipeParamsResponse>;
  sessionUpdate(params: SessionNotification): void;
  unstable_sessionUpdate(params: NimbrelSessionNotification): void;
  unstable_providerDeviceCode(params: ProviderDeviceCodeNotification): void;
}

/** The window's handle on its agent server. */
export interface AcpClient {
  readonly connection: ClientConnection;
  /** The agent's own methods beside the standard ones. */
  readonly nimbrel: NimbrelAcpClient;
}

export function buildAcpConnection(stream: Stream, handlers: AcpClientHandlers): AcpClient {
  const connection = client({ name: 'nimbrel' })
    .onRequest('session/request_permission', ({ params }) => handlers.requestPermission(params))
    .onRequest('elicitation/create', ({ params }) => handlers.createElicitation(params))
    .onRequest(
      '_nimbrel/unstable/session/recipe/request-params',
      requestRecipeParams,
      ({ params }) => handlers.unstable_sessionRecipeRequestParams(params),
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
    .connect(stream);
  const nimbrel = createNimbrelClient((method, params) =>
    connection.agent.request<unknown>(method, params),
  );
  return { connection, nimbrel };
}

export const connectionLost = () => new Error('The connection to the agent was lost.');

/**
 * One JSON-RPC message per text frame. However the socket ends, what arrived before is still read,
 * and every call that waits then fails with the same plain text.
 */
export function openSocketStream(url: string): Stream {
  const socket = new WebSocket(url);
  const opened = Promise.withResolvers<void>();
  // Nobody may be writing yet when the socket fails.
  opened.promise.catch(() => undefined);
  socket.addEventListener('open', () => opened.resolve());

  const frames = new ReadableStream<AnyMessage>({
    start(controller) {
      socket.addEventListener('message', ({ data }) => controller.enqueue(JSON.parse(data)));
      socket.addEventListener('close', () => {
        opened.reject(connectionLost());
        controller.close();
      });
    },
  }).getReader();

  const readable = new ReadableStream<AnyMessage>(
    {
      async pull(controller) {
        const { done, value } = await frames.read();
        if (done) controller.error(connectionLost());
        else controller.enqueue(value);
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
      socket.send(JSON.stringify(message));
    },
  });
  return { readable, writable };
}
