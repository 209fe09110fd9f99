import type { Ability } from './ability.ts';
import { basicAbilities } from './basicAbilities.ts';

/** The first ability that recognises a request does it. */
export const abilities: readonly Ability[] = [...basicAbilities];
