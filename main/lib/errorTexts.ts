function member(value: unknown, name: string): unknown {
  return typeof value === 'object' && value !== null && name in value
    ? Reflect.get(value, name)
    : undefined;
}

const asText = (value: unknown) => String(value);

/** The `data` of an error object, or of the error object inside an answer. */
function errorData(value: unknown): unknown {
  const inner = member(value, 'error');
  return member(typeof inner === 'object' && inner !== null ? inner : value, 'data');
}

/** What the user is told of anything that was thrown. */
export function errorMessage(thrown: unknown, fallback = ''): string {
  const data = errorData(thrown);
  if (typeof data === 'string') return data;
  if (thrown instanceof Error) return thrown.message;
  const message = member(thrown, 'message');
  if (message !== undefined) return asText(message);
  return fallback || asText(thrown);
}

/** The same for diagnostics, with the place where it happened. */
export function describeError(thrown: unknown): string {
  if (thrown instanceof Error) {
    const stack = thrown.stack ? `\n${thrown.stack}` : '';
    return `${thrown.name}: ${thrown.message}${stack}`;
  }
  if (typeof thrown !== 'object' || thrown === null) return String(thrown);
  try {
    return JSON.stringify(thrown, null, 2);
  } catch {
    return asText(thrown);
  }
}
