/*
 * Checks how failures of agent calls become text for the user, and how special failures are told
 * apart by their code or `reason`. The cases use `RequestError` objects, bare records and plain
 * values, so they run without a connection.
 */
import { RequestError } from '@agentclientprotocol/sdk';
import { expect, test } from 'vitest';
import {
  getCreditsExhaustedInfo,
  getErrorMessage,
  getProviderErrorMessage,
  isTurnFailedError,
  toAgentError,
  toTitleCase,
} from './agentErrors.ts';

/**
 * The message is the same each time, so 'Internal error' in a result means that `data` was passed
 * over.
 */
const failed = (data: unknown, code = -32603) => new RequestError(code, 'Internal error', data);

test.each<[string, unknown, string | undefined, string]>([
  ["the agent's text", failed('The folder is gone.'), undefined, 'The folder is gone.'],
  ['a record is no text', failed({ reason: 'x' }), undefined, 'Internal error'],
  ['a wrapped error', { error: { code: 1, message: 'm', data: 'Inside' } }, undefined, 'Inside'],
  ['a plain object', { message: 'Plain' }, 'Fallback', 'Plain'],
  ['nothing known', undefined, 'Fallback', 'Fallback'],
  ['a text', 'Broken', '', 'Broken'],
])('what the user reads of %s', (_name, error, fallback, expected) => {
  expect(getErrorMessage(error, fallback)).toBe(expected);
});

// Both errors carry the text '401'; the code alone decides, -32000 against the default -32603.
test('a provider that is not signed in says what to do', () => {
  expect(getProviderErrorMessage(failed('401', -32000))).toBe(
    'Sign in to your provider, then try again.',
  );
  expect(getProviderErrorMessage(failed('401'))).toBe('401');
});

test('an error without a word from the agent gets the text of the operation', () => {
  // There is no text and no `Error` here, so the fallback becomes the message.
  expect(toAgentError({ code: 1 }, 'Failed to export app').message).toBe('Failed to export app');
  expect(toAgentError(failed('No such app'), 'Failed to export app').message).toBe('No such app');
});

test('exhausted credits are told apart, with an address only when it is one', () => {
  const url = 'https://example.org/buy';
  // A `url` of 7 is dropped, yet the error still counts as exhausted credits.
  const infos = [
    failed({ reason: 'credits_exhausted', url }),
    failed({ reason: 'credits_exhausted', url: 7 }),
    failed({ reason: 'turn_failed' }),
  ].map((error) => [getCreditsExhaustedInfo(error), isTurnFailedError(error)]);
  expect(infos).toEqual([
    [{ message: 'Internal error', url }, false],
    [{ message: 'Internal error' }, false],
    [null, true],
  ]);
});

test('app names are shown as titles', () => {
  // Blanks split into empty pieces, which are filtered out.
  expect(['my_new-APP', '  '].map(toTitleCase)).toEqual(['My New App', '']);
});
