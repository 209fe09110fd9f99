import { withoutForbiddenXmlCharacters } from '../../../../shared/office/xmlCharacters.ts';

/** Text from a terminal or a PDF brings along controls that nobody sees and no document may hold. */
export function writable<T>(content: T): T {
  return JSON.parse(JSON.stringify(content), (_key, value: unknown) =>
    typeof value === 'string' ? withoutForbiddenXmlCharacters(value) : value,
  ) as T;
}
