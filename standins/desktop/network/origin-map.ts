/**
 * Lets programs on this machine answer for sites of the web, under those sites' own addresses.
 * `ORVANE_ORIGIN_MAP` holds pairs like `https://docs.qq.com=http://127.0.0.1:4000`, with commas.
 */
import { once } from 'node:events';
import { type IncomingMessage, request as sendRequest } from 'node:http';
import { buffer } from 'node:stream/consumers';
import type { ProtocolEvent } from '../chromium/chromium-process.ts';

type PageRequest = ProtocolEvent<'Fetch.requestPaused'>['request'];

const doubles = new Map(
  (process.env['ORVANE_ORIGIN_MAP'] ?? '')
    .split(',')
    .filter(Boolean)
    .map((pair) => pair.split('=').map((side) => new URL(side).origin))
    .map(([origin = '', double = '']) => [origin, double]),
);

export const mappedOrigins = [...doubles.keys()];

export const isMapped = (url: string): boolean => doubles.has(new URL(url).origin);

/** The double's answer, as the browser takes it. The `Host` header tells the double who it is. */
export async function askDouble({ url, method, headers, postDataEntries = [] }: PageRequest) {
  const { origin, host, pathname, search } = new URL(url);
  const options = { method, path: pathname + search, headers: { ...headers, Host: host } };
  const body = Buffer.concat(postDataEntries.map(({ bytes = '' }) => Buffer.from(bytes, 'base64')));
  const request = sendRequest(doubles.get(origin) ?? '', options).end(body);
  const [response] = (await once(request, 'response')) as [IncomingMessage];
  return {
    responseCode: response.statusCode ?? 200,
    responseHeaders: Object.entries(response.headersDistinct).flatMap(([name, values = []]) =>
      values.map((value) => ({ name, value })),
    ),
    body: (await buffer(response)).toString('base64'),
  };
}
