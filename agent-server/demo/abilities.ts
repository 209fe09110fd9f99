import type { Ability } from './ability.ts';
import { basicAbilities } from './basicAbilities.ts';
import { chartAbility } from './chartAbility.ts';
import { formAbility } from './formAbility.ts';
import { knowledgeAbilities } from './knowledgeAbilities.ts';
import { officeAbilities } from './officeAbilities.ts';
import { skillAbility } from './skillAbility.ts';
import { starterAbilities } from './starterAbilities.ts';
import { subRecipeAbility, subtaskAbility } from './subtaskAbility.ts';

/** The first ability that recognises a request does it. */
export const abilities: readonly Ability[] = [
  skillAbility,
  subtaskAbility,
  subRecipeAbility,
  ...starterAbilities,
  ...knowledgeAbilities,
  ...officeAbilities,
  formAbility,
  chartAbility,
  ...basicAbilities,
];
