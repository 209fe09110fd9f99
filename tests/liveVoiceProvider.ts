/*
 * Plays the remote side of a spoken conversation, with a real browser page as the partner. An HTTP
 * request brings the caller's WebRTC offer; a new page answers it, and the response carries that
 * answer with an id for the call. The agent then attaches a WebSocket under this id, through which
 * a test sends events and sees what the agent said. Both paths share the list `calls`, whose order
 * gives the ids. The helpers without an argument speak to the latest call, so they need one to
 * have come in.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { chromium, type Page } from '@playwright/test';
import { type WebSocket, WebSocketServer } from 'ws';
import { browserEnvironment } from './formSite.ts';

/**
 * Goes to the application through `environment` and is demanded back by `isKnown`, for requests
 * and sockets alike.
 */
const KEY = 'live-key';

/** What both ends need to hear each other on this machine, without a microphone or a network. */
const soundArguments = [
  '--allow-loopback-in-peer-connection',
  '--autoplay-policy=no-user-gesture-required',
  '--use-fake-device-for-media-stream',
  '--use-fake-ui-for-media-stream',
];

/** Runs in the partner's page: answers a call, plays what comes and sends a tone. */
async function answerCall(sdp: string): Promise<string> {
  // Playwright sends this function to the page as text, so it can use nothing from the module
  // around it. What later evaluations need is left on `window`.
  const peer = new RTCPeerConnection();
  const sound = new AudioContext();
  const tone = sound.createOscillator();
  const voice = sound.createMediaStreamDestination();
  tone.connect(voice);
  tone.start();
  const played = new Audio();
  Object.assign(window, { peer, played });
  peer.addEventListener('track', ({ streams: [stream] }) => {
    played.srcObject = stream!;
    void played.play();
  });
  // `heard` exists only from this event on, when the caller's data channel has arrived.
  peer.addEventListener('datachannel', ({ channel }) => {
    const heard: unknown[] = [];
    Object.assign(window, { channel, heard });
    // The other end loses what arrives in the moment in which its channel opens.
    const greet = () =>
      setTimeout(() => channel.send(JSON.stringify({ type: 'session.started' })), 100);
    channel.addEventListener('message', ({ data }) => heard.push(JSON.parse(String(data))));
    // The channel may already be open when the event comes, and then no `open` would follow.
    if (channel.readyState === 'open') greet();
    else channel.addEventListener('open', greet);
  });
  // The order matters: the offer has to be known before it can be answered, and the tone has to be
  // added before the answer is made, or the answer would not offer to send it.
  await peer.setRemoteDescription({ type: 'offer', sdp });
  for (const track of voice.stream.getTracks()) peer.addTrack(track, voice.stream);
  await peer.setLocalDescription(await peer.createAnswer());
  // The answer travels in a single response, with no later way to add network candidates, so all
  // of them have to be in the description first.
  while (peer.iceGatheringState !== 'complete') {
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  return peer.localDescription!.sdp;
}

/** How loud it was at the partner in the last second. */
async function listen(): Promise<number> {
  const { peer } = window as unknown as { peer: RTCPeerConnection };
  const energy = async () => {
    const stats = [...(await peer.getStats()).values()] as Record<string, unknown>[];
    // The energy is a running total since the stream began, hence the difference of two readings:
    // 0.5 and then 0.75 give 0.25. Without an incoming stream both count as 0.
    return Number(stats.find(({ type }) => type === 'inbound-rtp')?.['totalAudioEnergy'] ?? 0);
  };
  const before = await energy();
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  return (await energy()) - before;
}

/** The provider of spoken conversations: its two addresses, and a browser page at the other end. */
export async function startLiveVoiceProvider() {
  const browser = await chromium.launch({
    executablePath: browserEnvironment().PLAYWRIGHT_MCP_EXECUTABLE_PATH,
    args: ['--no-sandbox', ...soundArguments],
  });
  const folder = mkdtempSync(join(tmpdir(), 'orvane-live-'));
  const program = join(folder, 'chromium');
  const own = browserEnvironment().PLAYWRIGHT_MCP_EXECUTABLE_PATH;
  writeFileSync(program, `#!/bin/sh\nexec ${own} ${soundArguments.join(' ')} "$@"\n`);
  chmodSync(program, 0o700);

  /** Each call with its page and, once the agent listens, its socket. */
  const calls: { page: Page; socket?: WebSocket; said: Record<string, unknown>[] }[] = [];
  const isKnown = ({ headers }: IncomingMessage) => headers.authorization === `Bearer ${KEY}`;
  const server = createServer((request, response) => {
    void (async () => {
      // The root address needs no key, because the partner's own page is loaded from it without
      // the header.
      if (request.url === '/' || !isKnown(request)) {
        response.writeHead(request.url === '/' ? 200 : 401, { 'Content-Type': 'text/html' });
        return response.end('<title>Partner</title>');
      }
      const { transport } = (await json(request)) as { transport: { sdp: string } };
      const page = await browser.newPage();
      await page.goto(address());
      calls.push({ page, said: [] });
      const answer = await page.evaluate(answerCall, transport.sdp);
      // Other addresses of this machine may not be reached from a test.
      const lines = answer.split('\r\n');
      const reachable = lines.filter(
        (line) => !line.startsWith('a=candidate') || line.includes(' 127.0.0.1 '),
      );
      response.writeHead(201, { 'Content-Type': 'application/json' });
      return response.end(
        JSON.stringify({
          session: { id: `live_${calls.length}` },
          transport: { type: 'webrtc', sdp: reachable.join('\r\n') },
        }),
      );
    })();
  });
  const sockets = new WebSocketServer({
    server,
    verifyClient: ({ req }: { req: IncomingMessage }) => isKnown(req),
  });
  sockets.on('connection', (socket, { url = '' }) => {
    // Ids count from 1 and the list from 0, so `live_2/attach` finds `calls[1]`. An address that
    // does not match gives NaN, finds no call and has its socket closed.
    const call = calls[Number(/live_(\d+)\/attach$/.exec(url)?.[1]) - 1];
    if (!call) return socket.close();
    call.socket = socket;
    socket.on('message', (data) => {
      const event = JSON.parse(Buffer.isBuffer(data) ? data.toString() : '') as { type: string };
      // Noted before the type is looked at, so that `isClosed` sees the closing event as well.
      call.said.push(event);
      if (event.type !== 'session.close') return;
      socket.send(JSON.stringify({ type: 'session.closed', reason: 'close_requested' }));
      void call.page.close();
    });
  });
  // Port 0 lets the system choose a free one, so `address` has an answer only after this wait.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const latest = () => calls.at(-1)!;
  return {
    calls,
    /** What the application needs to call here. */
    environment: {
      CHROMIUM: program,
      OPENAI_API_KEY: KEY,
      OPENAI_HOST: address(),
      NIMBREL_LIVE_VOICE_ENABLED: 'true',
    },
    // Without an attached socket the event is dropped silently.
    tell: (event: { type: string; [field: string]: unknown }) =>
      latest().socket?.send(JSON.stringify(event)),
    loudness: () => latest().page.evaluate(listen),
    /** What the window sent beside its sound. */
    heard: () =>
      latest().page.evaluate(() => (window as unknown as { heard: { content: string }[] }).heard),
    /** Whether the agent has hung up. */
    isClosed: (call = latest()) => call.said.some(({ type }) => type === 'session.close'),
    async stop(): Promise<void> {
      // Closing the socket server does not end connections that are already open, so these are cut
      // first.
      for (const { socket } of calls) socket?.terminate();
      sockets.close();
      server.closeAllConnections();
      server.close();
      await browser.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
