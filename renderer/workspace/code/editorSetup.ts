/** What the code editor and the diff view have in common. Only modules that load late import it. */
import './editorParts.ts';
import './editor.css';
import { editor } from 'monaco-editor/editor';
import EditorWorker from 'monaco-editor/editor/editor.worker?worker';
import { registerVue } from './vue.ts';

globalThis.MonacoEnvironment = { getWorker: () => new EditorWorker() };
registerVue();

/** Suggestions and hints are wider than the panel, which cuts off what it holds. */
const overflowWidgetsDomNode = document.body.appendChild(document.createElement('div'));
overflowWidgetsDomNode.className = 'monaco-editor ov-editor-widgets';

export const editorOptions = {
  automaticLayout: true,
  fontSize: 13,
  lineHeight: 21,
  fontFamily: 'Consolas, Menlo, monospace',
  minimap: { enabled: false },
  scrollBeyondLastLine: false,
  wordBasedSuggestions: 'currentDocument',
  lineNumbersMinChars: 3,
  overviewRulerLanes: 0,
  overviewRulerBorder: false,
  renderLineHighlight: 'none',
  padding: { top: 8, bottom: 8 },
  unicodeHighlight: { ambiguousCharacters: false, nonBasicASCII: false },
  // With a real text area the window's shortcuts see that the user is typing.
  editContext: false,
  fixedOverflowWidgets: true,
  overflowWidgetsDomNode,
  // At its end the list that holds a diff scrolls on.
  scrollbar: {
    verticalScrollbarSize: 10,
    horizontalScrollbarSize: 10,
    alwaysConsumeMouseWheel: false,
  },
} satisfies editor.IStandaloneEditorConstructionOptions;

export const editorThemeFor = (element: Element) => (element.closest('.dark') ? 'vs-dark' : 'vs');

// All editors of a window have one theme, and they stay while it is changed in the settings.
const page = document.documentElement;
new MutationObserver(() => editor.setTheme(editorThemeFor(page))).observe(page, {
  attributeFilter: ['class'],
});
