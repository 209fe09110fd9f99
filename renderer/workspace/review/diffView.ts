import { editorOptions, editorThemeFor } from '../code/editorSetup.ts';
import { editor } from 'monaco-editor/editor';
import { redactPath } from '../../../shared/secretPatterns.ts';
import { splitUnifiedDiff } from '../../agent/activity/turnFileChanges.ts';
import { languageForFileName } from '../code/codeText.ts';

/** Fills `surface` with the old and the new text of a change; the returned function ends that. */
export function showDiff(
  surface: HTMLElement,
  path: string,
  diff: string,
  split: boolean,
): () => void {
  const { before, after } = splitUnifiedDiff(diff);
  const language = languageForFileName(path);
  // The component takes a side without text for one empty line that was changed.
  surface.classList.toggle('ov-diff-created', !before);
  surface.classList.toggle('ov-diff-deleted', !after);
  const original = editor.createModel(before, language);
  const modified = editor.createModel(after, language);
  const view = editor.createDiffEditor(surface, {
    ...editorOptions,
    theme: editorThemeFor(surface),
    readOnly: true,
    renderSideBySide: split,
    useInlineViewWhenSpaceIsLimited: false,
    // Each side has little room beside a chat.
    diffWordWrap: 'on',
    renderOverviewRuler: false,
    renderMarginRevertIcon: false,
    renderGutterMenu: false,
    glyphMargin: false,
    // In Python and YAML an indentation is all that a change needs.
    ignoreTrimWhitespace: false,
    hideUnchangedRegions: { enabled: true, minimumLineCount: 5, contextLineCount: 2 },
  });
  const name = redactPath(path);
  const labels: editor.IDiffEditorConstructionOptions = {
    originalAriaLabel: `${name} 修改前`,
    modifiedAriaLabel: `${name} 修改后`,
  };
  // Only a later change of the options names the text areas.
  view.updateOptions(labels);
  // A comparison that the view made itself would go on after the view has gone, and fail.
  const comparison = view.createViewModel({ original, modified });
  let isClosed = false;
  surface.ariaBusy = 'true';
  // Without its marks a changed text looks like an unchanged one.
  const show = () => {
    if (isClosed) return;
    view.setModel(comparison);
    surface.ariaBusy = 'false';
  };
  comparison.waitForDiff().then(show, show);
  return () => {
    isClosed = true;
    view.dispose();
    comparison.dispose();
    original.dispose();
    modified.dispose();
  };
}
