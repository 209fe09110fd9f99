import { conditionFunctions } from './functions/conditions.ts';
import { dateFunctions } from './functions/dates.ts';
import { figureFunctions } from './functions/figures.ts';
import { logicFunctions } from './functions/logic.ts';
import { lookupFunctions } from './functions/lookups.ts';
import { textFunctions } from './functions/texts.ts';
import type { FormulaFunction } from './functions/arguments.ts';

const table = {
  ...figureFunctions,
  ...conditionFunctions,
  ...lookupFunctions,
  ...logicFunctions,
  ...textFunctions,
  ...dateFunctions,
};

const olderNames = {
  STDEV: 'STDEV.S',
  STDEVP: 'STDEV.P',
  VAR: 'VAR.S',
  VARP: 'VAR.P',
  RANK: 'RANK.EQ',
  PERCENTILE: 'PERCENTILE.INC',
  QUARTILE: 'QUARTILE.INC',
};

export const formulaFunctions: ReadonlyMap<string, FormulaFunction> = new Map([
  ...Object.entries(table),
  ...Object.entries(olderNames).map(([older, name]) => [older, table[name]!] as const),
]);
