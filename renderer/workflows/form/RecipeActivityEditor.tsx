/*
 * Edits the list of activities of a recipe, in which the introduction and the button labels share
 * one array of strings. The helpers from activities.ts tell the two apart: the introduction goes
 * into a text field of its own, the rest become removable chips. The array belongs to the parent,
 * and each edit hands it a new one through setActivities; only the label being typed is kept here.
 * Finished texts are reported separately through onBlur.
 */
import { X } from 'lucide-react';
import { useState } from 'react';
import { cutText } from '../../../shared/cutText.ts';
import { useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { introductionOf, isIntroduction, withIntroduction } from './activities.ts';
import { activityMessages as texts } from './activityMessages.ts';
import { onEnter, TextField } from './TextField.tsx';

/**
 * Counted in UTF-16 units, as string length is. A label of 100 is shown whole; one of 101 is
 * shortened, gets three dots and carries its full text as a tooltip.
 */
const LABEL_LENGTH = 100;

interface RecipeActivityEditorProps {
  /**
   * Includes the introduction, so its length is not the number of buttons.
   */
  activities: readonly string[];
  setActivities: (activities: string[]) => void;
  /** A text is finished: its field was left, or it was added. */
  onBlur: () => void;
}

/** What a chat from the recipe shows at its top: an introduction, and buttons that send their label. */
export function RecipeActivityEditor({
  activities,
  setActivities,
  onBlur,
}: RecipeActivityEditorProps) {
  const { formatMessage } = useIntl();
  const [added, setAdded] = useState('');
  // Blanks at either end are dropped before the label is stored, and an entry of nothing but
  // blanks cannot be added.
  const label = added.trim();
  const add = () => {
    if (!label) return;
    setActivities([...activities, label]);
    setAdded('');
    // Comes after setActivities, so that the parent already has the new label when it is told that
    // a text is finished.
    onBlur();
  };
  return (
    <section className="grid gap-3">
      <div>
        <h3 className="text-md font-semibold">{formatMessage(texts.activitiesLabel)}</h3>
        <p className="text-xs text-text-tertiary">{formatMessage(texts.activitiesDescription)}</p>
      </div>
      <TextField
        label={formatMessage(texts.messageLabel)}
        hint={formatMessage(texts.messageDescription)}
        placeholder={formatMessage(texts.messagePlaceholder)}
        rows={3}
        value={introductionOf(activities) ?? ''}
        onChange={(text) => setActivities(withIntroduction(activities, text))}
        onBlur={onBlur}
      />
      <div className="grid gap-2">
        <div>
          <h4 className="text-sm">{formatMessage(texts.activityButtonsLabel)}</h4>
          <p className="text-xs text-text-tertiary">
            {formatMessage(texts.activityButtonsDescription)}
          </p>
        </div>
        {activities.some((activity) => !isIntroduction(activity)) && (
          <ul className="flex flex-wrap gap-2">
            {activities.map((activity, index) => {
              // Skipped here rather than filtered out first. The list around it is rendered only
              // if at least one activity is a button, so no empty list appears.
              if (isIntroduction(activity)) return null;
              const isLong = activity.length > LABEL_LENGTH;
              // The position serves as key because two activities may have the same text. Removal
              // goes by text instead, so equal labels leave together.
              return (
                <li
                  key={index}
                  className="flex max-w-full items-center gap-1 rounded-md border py-0.5 pr-0.5 pl-2 text-sm"
                  title={isLong ? activity : undefined}
                >
                  <span className="wrap-anywhere">
                    {isLong ? `${cutText(activity, LABEL_LENGTH)}...` : activity}
                  </span>
                  <IconButton
                    size="sm"
                    label={`× ${activity}`}
                    onClick={() => setActivities(activities.filter((other) => other !== activity))}
                  >
                    <X aria-hidden />
                  </IconButton>
                </li>
              );
            })}
          </ul>
        )}
        <div className="flex gap-2">
          <Input
            aria-label={formatMessage(texts.addNewActivityPlaceholder)}
            placeholder={formatMessage(texts.addNewActivityPlaceholder)}
            value={added}
            onChange={({ target }) => setAdded(target.value)}
            onKeyDown={onEnter(add)}
            onBlur={onBlur}
          />
          <Button variant="outline" disabled={!label} onClick={add}>
            {formatMessage(texts.addActivity)}
          </Button>
        </div>
      </div>
    </section>
  );
}
