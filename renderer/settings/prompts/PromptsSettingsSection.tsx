/*
 * Shows the prompt templates as a card of rows, or the editor in its place while a template is
 * open. Which of the two appears depends on the shared store `openPrompt` and not on state of the
 * component, so pressing Edit switches the view by changing that store. The rows come from the
 * store `prompts`, which the load started on mounting fills.
 */
import { RotateCcw, TriangleAlert } from 'lucide-react';
import { useEffect } from 'react';
import { useStore } from '../../lib/store.ts';
import { useIntl } from '../../shell/i18n.ts';
import { Badge } from '../../shell/ui/Badge.tsx';
import { Button } from '../../shell/ui/Button.tsx';
import { SettingRow, SettingsCard } from '../../shell/ui/SettingRow.tsx';
import { PromptEditor } from './PromptEditor.tsx';
import { promptsMessages as texts } from './promptsMessages.ts';
import { closePrompt, hasUnsavedChanges, openPrompt, prompts } from './promptTemplates.ts';
import { usePromptActions } from './usePromptActions.ts';

/** The templates of what the agent tells its model: their list, or one of them in the editor. */
export function PromptsSettingsSection() {
  const { load } = usePromptActions();
  const open = useStore(openPrompt);
  useEffect(() => {
    void load();
    return () => {
      // Reads the store at the moment of leaving, since `open` would be the value from the render
      // that set up this effect. A template without changes is closed, so the next visit starts at
      // the list; one with changes stays open and its editor comes back.
      if (!hasUnsavedChanges(openPrompt.get())) closePrompt();
    };
  }, [load]);
  return open ? <PromptEditor open={open} /> : <PromptList />;
}

/**
 * Until the first load has answered, the store is empty and the card stands without rows. The
 * button that resets all shows while at least one template is customized.
 */
function PromptList() {
  const { formatMessage } = useIntl();
  const { edit, resetAll } = usePromptActions();
  const list = useStore(prompts);
  return (
    <SettingsCard
      title={
        <span className="flex items-center gap-2">
          <TriangleAlert aria-hidden className="size-4 text-text-warning" strokeWidth={1.75} />
          {formatMessage(texts.promptEditingTitle)}
        </span>
      }
      description={formatMessage(texts.promptEditingDescription)}
      action={
        list.some(({ isCustomized }) => isCustomized) && (
          <Button size="sm" variant="outline" onClick={() => void resetAll()}>
            <RotateCcw aria-hidden />
            {formatMessage(texts.resetAll)}
          </Button>
        )
      }
    >
      {list.map(({ name, description, isCustomized }) => (
        <SettingRow
          key={name}
          label={
            <span className="flex items-center gap-2">
              {name}
              {isCustomized && <Badge tone="info">{formatMessage(texts.customized)}</Badge>}
            </span>
          }
          description={
            <p className="truncate" title={description}>
              {description}
            </p>
          }
          control={
            <Button
              size="sm"
              variant="outline"
              aria-label={formatMessage(texts.editPromptTitle, { name })}
              onClick={() => void edit(name)}
            >
              {formatMessage(texts.edit)}
            </Button>
          }
        />
      ))}
    </SettingsCard>
  );
}
