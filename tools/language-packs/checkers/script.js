import { parse } from '@babel/parser';
// The other builds of this package ask for Node's modules and for optional template engines.
import { parse as parseVue } from '@vue/compiler-dom/dist/compiler-dom.esm-browser.js';
import { issue, serve } from './serve.js';

/** With `jsx`, TypeScript's `<T>(x) => x` would be an element. */
const dialects = new Map([
  ['js', { sourceType: 'unambiguous', plugins: ['jsx'] }],
  ['jsx', { sourceType: 'unambiguous', plugins: ['jsx'] }],
  ['mjs', { sourceType: 'module', plugins: ['jsx'] }],
  ['cjs', { sourceType: 'commonjs', plugins: ['jsx'] }],
  ['ts', { sourceType: 'module', plugins: ['typescript'] }],
  ['tsx', { sourceType: 'module', plugins: ['typescript', 'jsx'] }],
]);

function findErrors(text, { sourceType, plugins }) {
  try {
    return parse(text, {
      sourceType,
      plugins: [...plugins, 'decorators-legacy', 'decoratorAutoAccessors'],
      errorRecovery: true,
      allowUndeclaredExports: true,
      attachComment: false,
    }).errors;
  } catch (error) {
    // The parser does not recover from every error.
    if (error.pos === undefined) throw error;
    return [error];
  }
}

function checkScript(language, text, start = 0) {
  const dialect = dialects.get(language);
  return (dialect ? findErrors(text, dialect) : []).map(({ pos, message }) =>
    issue(start + pos, 1, message.replace(/ \(\d+:\d+\)$/, '')),
  );
}

/** The tags and the scripts; style blocks and the expressions of the template stay unchecked. */
function checkVue(text) {
  const issues = [];
  const onError = ({ loc, message }) => issues.push(issue(loc.start.offset, 1, message));
  for (const { tag, props, children } of parseVue(text, { parseMode: 'sfc', onError }).children) {
    if (tag !== 'script' || !children[0]) continue;
    const language = props.find(({ name }) => name === 'lang')?.value?.content ?? 'js';
    issues.push(...checkScript(language, children[0].content, children[0].loc.start.offset));
  }
  return issues;
}

serve((ext, text) => (ext === 'vue' ? checkVue(text) : checkScript(ext, text)));
