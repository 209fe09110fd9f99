/** An address with one of these schemes could read or run something here: it is never followed. */
export const unsafeLinkSchemes: ReadonlySet<string> = new Set([
  'file:',
  'javascript:',
  'data:',
  'vbscript:',
  'blob:',
  'about:',
  'chrome:',
  'chrome-extension:',
]);
