const ENTITY = /&(?:#\d{1,7}|#x[\da-f]{1,6}|[a-z][a-z\d]{1,31});/gi;
const known = new Map<string, string>();

/** Only the character reference itself is parsed, in a document that is never shown. */
function decodeEntity(entity: string): string {
  let character = known.get(entity);
  if (character === undefined) {
    const { body } = new DOMParser().parseFromString(entity, 'text/html');
    character = body.textContent;
    known.set(entity, character);
  }
  return character;
}

/** Markdown lets a text name characters as HTML does: `&amp;`, `&nbsp;`, `&#8212;`. */
export function decodeEntities(text: string): string {
  return text.includes('&') ? text.replace(ENTITY, decodeEntity) : text;
}
