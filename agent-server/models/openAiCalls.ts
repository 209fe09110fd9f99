import { isObject } from '../../shared/jsonObject.ts';
import type { JsonObject } from '../contracts.ts';
import { readArguments } from './modelCall.ts';

export interface OpenCall {
  index: unknown;
  id: string;
  name: string;
  input: string;
  /** The fields that this interface does not name, such as a signature. */
  extras: JsonObject;
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** Adds one streamed piece to the call that it continues, or as a new one. */
export function addCallPiece(calls: OpenCall[], piece: JsonObject): void {
  const { index, id, type: _type, function: named, ...others } = piece;
  const { name, arguments: input }: JsonObject = isObject(named) ? named : {};
  const extras = Object.fromEntries(Object.entries(others).filter(([, value]) => value !== null));
  const next: OpenCall = {
    index: index ?? undefined,
    id: textOf(id),
    name: textOf(name),
    input: isObject(input) ? JSON.stringify(input) : textOf(input),
    extras,
  };
  const alike = calls.filter((call) => next.index === undefined || call.index === next.index);
  const call = alike.findLast((known) => next.id !== '' && known.id === next.id) ?? alike.at(-1);
  if (!call || isAnother(next, call)) {
    if (next.id || next.name || next.input) calls.push(next);
    return;
  }
  call.id ||= next.id;
  call.name ||= next.name;
  call.input = isObject(input) ? next.input : call.input + next.input;
  Object.assign(call.extras, extras);
}

/** Some providers give all calls one index or none, and some repeat the name with each piece. */
function isAnother(next: OpenCall, call: OpenCall): boolean {
  if (next.name === '' || call.name === '') return false;
  if (next.name !== call.name) return true;
  if (next.id !== '' && next.id !== call.id) return true;
  if (next.id === '' && next.index === undefined) return true;
  const isWhole = () => call.input.trim() !== '' && !('brokenInput' in readArguments(call.input));
  return next.input.startsWith('{') && isWhole();
}
