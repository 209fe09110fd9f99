/*
 * Puts typed addresses through sorvelProxyOrigin and compares the origin it gives. The first row
 * alone passes, having lost its spaces, capitals and final slash; every other row must come back
 * as undefined.
 */
import { expect, test } from 'vitest';
import { sorvelProxyOrigin } from './proxySite.ts';

test.each([
  [' https://Studio.Example.com/ ', 'https://studio.example.com'],
  ['studio.example.com', undefined],
  ['http://studio.example.com', undefined],
  ['https://user@studio.example.com', undefined],
  ['https://studio.example.com:8443', undefined],
  ['https://studio.example.com/api', undefined],
  ['https://studio.example.com/?', undefined],
  ['https://192.168.1.4', undefined],
  ['https://[::1]', undefined],
  ['https://studio', undefined],
  ['https://nas.lan', undefined],
  ['https://www.sorvel.invalid', undefined],
])('the site %s is %s', (typed, origin) => {
  expect(sorvelProxyOrigin(typed)).toBe(origin);
});
