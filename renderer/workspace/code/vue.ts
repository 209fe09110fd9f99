import { languages } from 'monaco-editor/editor';

const SKELETON = `<template>
  <div>$1</div>
</template>

<script setup lang="ts">
$2
</script>

<style scoped>
$3
</style>`;

const snippets = [
  ['vue3', 'Vue 单文件组件', SKELETON],
  ['v-if', '条件渲染', 'v-if="${1:visible}"'],
  ['v-for', '列表渲染', 'v-for="${1:item} in ${2:items}" :key="${1:item}.id"'],
  ['v-model', '双向绑定', 'v-model="${1:value}"'],
  ['v-show', '显示或隐藏', 'v-show="${1:visible}"'],
  ['defineProps', '声明组件属性', 'const props = defineProps<{ ${1:title}: ${2:string} }>()'],
  [
    'defineEmits',
    '声明组件事件',
    'const emit = defineEmits<{ ${1:change}: [value: ${2:string}] }>()',
  ],
] as const;

const completion: languages.CompletionItemProvider = {
  triggerCharacters: ['-'],
  provideCompletionItems(model, { lineNumber, column }) {
    const line = model.getLineContent(lineNumber);
    let startColumn = column;
    while (/[\w-]/.test(line.charAt(startColumn - 2))) startColumn -= 1;
    const suggestions = snippets.map(([label, detail, insertText]) => ({
      label,
      detail,
      insertText,
      kind: languages.CompletionItemKind.Snippet,
      insertTextRules: languages.CompletionItemInsertTextRule.InsertAsSnippet,
      range: {
        startLineNumber: lineNumber,
        startColumn,
        endLineNumber: lineNumber,
        endColumn: column,
      },
    }));
    return { suggestions };
  },
};

/** An opening tag whose `lang` matches goes on as HTML does with a `type` of that language. */
function blockRule(tag: string, lang: string, language: string): languages.IMonarchLanguageRule {
  const opening = new RegExp(`(<)(${tag})(?=\\s(?:[^>]*\\s)?lang\\s*=\\s*["'](?:${lang})["'])`);
  return [opening, ['delimiter', { token: 'tag', next: `@${tag}WithCustomType.${language}` }]];
}

const loadHtml = () => import('monaco-editor/languages/definitions/html/html');

async function createTokenizer(): Promise<languages.IMonarchLanguage> {
  const { language } = await loadHtml();
  const root = [
    blockRule('script', 'tsx?', 'typescript'),
    blockRule('style', 'scss', 'scss'),
    ...(language.tokenizer['root'] ?? []),
  ];
  return { ...language, tokenizer: { ...language.tokenizer, root } };
}

/** HTML whose blocks may be TypeScript and SCSS, with a few snippets. */
export function registerVue(): void {
  languages.register({ id: 'vue', extensions: ['.vue'] });
  languages.registerTokensProviderFactory('vue', { create: createTokenizer });
  languages.onLanguage('vue', () => {
    languages.registerCompletionItemProvider('vue', completion);
    void loadHtml().then(({ conf }) => languages.setLanguageConfiguration('vue', conf));
  });
}
