import { isObject, type JsonObject } from '../../../shared/jsonObject.ts';
import { SorvelError } from './contracts.ts';

export const PROJECTS_PER_PAGE = 25;

/** The projects of one page, which the service sends under several names. */
export function readProjectEntries(answer: unknown): JsonObject[] {
  const { items, list, dramas, projects } = isObject(answer) ? answer : {};
  const entries = [answer, items, list, dramas, projects].find((part) => Array.isArray(part));
  if (!entries) throw new SorvelError('无法读取Sorvel项目列表。');
  return entries.slice(0, PROJECTS_PER_PAGE).filter(isObject);
}
