import { isObject } from '../../shared/jsonObject.ts';
import { findDangers } from '../security/commandPatterns.ts';
import { hasHiddenCharacters } from './recipe.ts';

/** From here on a text tells to run what nobody has seen, or to give the computer away. */
const GRAVE = 0.85;

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  if (Array.isArray(value)) return value.flatMap(textsIn);
  return isObject(value) ? Object.values(value).flatMap(textsIn) : [];
}

export function needsWarning(recipe: unknown): boolean {
  const isGrave = (text: string) => findDangers(text).some(({ score }) => score >= GRAVE);
  return hasHiddenCharacters(recipe) || textsIn(recipe).some(isGrave);
}
