import { once } from 'node:events';
import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { Readable } from 'node:stream';

export interface PatientRequest {
  method: string;
  headers: Record<string, string>;
  body: string;
  signal: AbortSignal;
}

/**
 * Waits for services that think for long before they answer: `fetch` gives up after five minutes,
 * whatever its signal says. It follows no redirect.
 */
export async function patientFetch(
  address: string,
  { body, ...options }: PatientRequest,
): Promise<Response> {
  const { request } = address.startsWith('https:') ? https : http;
  const sent = request(address, options);
  const answered = once(sent, 'response');
  sent.end(body);
  const [reply] = (await answered) as [IncomingMessage];
  const headers = Object.entries(reply.headersDistinct).flatMap(([name, values = []]) =>
    values.map((value): [string, string] => [name, value]),
  );
  return new Response(Readable.toWeb(reply) as ReadableStream<Uint8Array>, {
    status: reply.statusCode ?? 500,
    headers,
  });
}
