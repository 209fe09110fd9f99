import { setTimeout as sleep } from 'node:timers/promises';
import type { ToolDefinition } from '../contracts.ts';
import { SUB_RECIPES } from '../recipes/recipeExtension.ts';
import type { ToolCall } from './answer.ts';

/** How long a question waits for its turn behind those of other extensions. */
const OTHERS_LIMIT_MS = 3_000;

interface KnownCall {
  call: ToolCall;
  tool: ToolDefinition | undefined;
}

export interface OrderedCall extends KnownCall {
  /** Calls of the same answer that end before this one begins. */
  earlier: readonly OrderedCall[];
}

/** Calls of these extensions start sub-agents. */
const starters = new Set(['summon', SUB_RECIPES]);

/** How extensions of all kinds name the arguments by which a call reaches files. */
const FILE_ARGUMENT = /^command$|path|file|dir|folder/i;
const reachesFiles = ({ call }: KnownCall) =>
  Object.keys(call.input).some((name) => FILE_ARGUMENT.test(name));

const readsOnly = ({ tool }: KnownCall) => tool?.readOnly === true || tool?.saysReadOnly === true;

/**
 * Calls that change something keep their order within one extension, and all that reach files do
 * among each other: one may need what an earlier one writes. Others run side by side.
 */
function mustWait(one: KnownCall, earlier: KnownCall): boolean {
  const [own, other] = [one.call.extension, earlier.call.extension];
  return (
    (own === other || (reachesFiles(one) && reachesFiles(earlier))) &&
    !starters.has(own) &&
    !starters.has(other) &&
    !(readsOnly(one) && readsOnly(earlier))
  );
}

export function orderCalls(
  calls: readonly ToolCall[],
  findTool: (name: string) => ToolDefinition | undefined,
): readonly OrderedCall[] {
  const ordered: OrderedCall[] = [];
  for (const call of calls) {
    const known = { call, tool: findTool(call.name) };
    ordered.push({ ...known, earlier: ordered.filter((other) => mustWait(known, other)) });
  }
  return ordered;
}

/** A call that is being looked into. */
interface Look {
  call: ToolCall;
  succeeds: Promise<boolean>;
}

/**
 * Waits until a call may ask and run; tells whether its look has succeeded. However long each
 * takes, the questions come in the order of the calls, and no call disturbs what a later one of its
 * extension looks at.
 */
export async function untilItsTurn(looks: readonly Look[], index: number): Promise<boolean> {
  const extensions = looks.slice(0, index + 1).map(({ call }) => call.extension);
  const endOf = (names: readonly (string | undefined)[]) =>
    Promise.all(
      looks.filter(({ call }) => names.includes(call.extension)).map(({ succeeds }) => succeeds),
    );
  const late = sleep(OTHERS_LIMIT_MS, undefined, { ref: false });
  const [hasSucceeded] = await Promise.all([
    looks[index]!.succeeds,
    endOf(extensions.slice(-1)),
    Promise.race([endOf(extensions), late]),
  ]);
  return hasSucceeded;
}
