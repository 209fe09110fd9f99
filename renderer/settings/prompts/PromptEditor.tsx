/*
 * Shows one open prompt template for editing, with buttons to go back, save, and return to the
 * default. The editor keeps no copy of the text: typing goes to setPromptText, and the text to
 * show arrives through the open prop. Whether there are unsaved changes is worked out from that
 * same prop on each render and controls both the save button and the notice below the field.
 */
import { ArrowLeft, RotateCcw } from 'lucide-react';
import { useEffect, useId, useRef } from 'react';
import { useIntl } from '../../shell/i18n.ts';
import { Badge } from '../../shell/ui/Badge.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { Textarea } from '../../shell/ui/Input.tsx';
import { SettingsCard } from '../../shell/ui/SettingRow.tsx';
import { promptsMessages as texts } from './promptsMessages.ts';
import { hasUnsavedChanges, type OpenPrompt, setPromptText } from './promptTemplates.ts';
import { usePromptActions } from './usePromptActions.ts';

/**
 * Handed to the tip as values, since braces written in the message itself would be read as
 * placeholders.
 */
const examples = { extensionsExample: '{{ extensions }}', forExample: '{% for item in list %}' };

export function PromptEditor({ open }: { open: OpenPrompt }) {
  const { formatMessage } = useIntl();
  const { back, reset, restoreDefault, save } = usePromptActions();
  const id = useId();
  const backButton = useRef<HTMLButtonElement>(null);
  // The button that led here has gone with the list; a tab that has the focus keeps it.
  useEffect(() => {
    // The browser makes the body the active element when the focused one is removed, so this test
    // means that nothing else has the focus. The empty dependency list limits it to the mount, so
    // typing is not interrupted later.
    if (document.activeElement === document.body) backButton.current?.focus();
  }, []);
  // The stored template can be absent; the field is then read-only and the controls that depend on
  // customization are hidden.
  const { name, stored, text } = open;
  const isUnsaved = hasUnsavedChanges(open);
  // The two ways back to the default differ: reset takes the template's name and is offered for
  // any customized template, while restoreDefault takes the default text and is offered only if
  // the text in the field differs from it. The output element stays mounted when empty, with a
  // minimum height, so the notice can appear without shifting the layout and be announced by
  // screen readers.
  return (
    <>
      <div className="flex items-center gap-2">
        <Button
          ref={backButton}
          size="sm"
          variant="outline"
          className="mr-auto"
          onClick={() => void back()}
        >
          <ArrowLeft aria-hidden />
          {formatMessage(texts.backToList)}
        </Button>
        {stored?.isCustomized && (
          <Button size="sm" variant="outline" onClick={() => void reset(name)}>
            <RotateCcw aria-hidden />
            {formatMessage(texts.resetToDefault)}
          </Button>
        )}
        <Button size="sm" disabled={!isUnsaved} onClick={() => void save(open)}>
          {formatMessage(texts.save)}
        </Button>
      </div>
      <SettingsCard
        title={
          <span className="flex items-center gap-2">
            {formatMessage(texts.editPromptTitle, { name })}
            {stored?.isCustomized && <Badge tone="info">{formatMessage(texts.customized)}</Badge>}
          </span>
        }
        description={formatMessage(texts.templateTip, examples)}
      >
        <div className="mb-1 flex min-h-6 items-center justify-between gap-4">
          <label htmlFor={id}>{formatMessage(texts.editingLabel, { name })}</label>
          {stored?.isCustomized && text !== stored.defaultContent && (
            <Button
              size="xs"
              variant="ghost"
              onClick={() => void restoreDefault(stored.defaultContent)}
            >
              {formatMessage(texts.restoreDefault)}
            </Button>
          )}
        </div>
        <Textarea
          id={id}
          className="min-h-[500px] font-mono text-sm"
          spellCheck={false}
          placeholder={formatMessage(texts.enterPromptContent)}
          readOnly={!stored}
          value={text}
          onChange={({ target }) => setPromptText(target.value)}
        />
        <output className="mt-1 block min-h-[18px] text-xs text-text-warning">
          {isUnsaved && formatMessage(texts.unsavedChanges)}
        </output>
      </SettingsCard>
    </>
  );
}
