/*
 * Lays out settings pages: a card with a heading, rows that pair words with a control, and a ready
 * row for a switch. SettingRow makes the ids for its words and hands them to a control given as a
 * function, which spreads them on its element. SwitchRow is built that way, so its switch is named
 * by the row's label. The card knows its rows by their data-slot.
 */
import { type ReactNode, useId } from 'react';
import { classes } from '../classes.ts';
import { Switch } from './Switch.tsx';

interface SettingsCardProps {
  title: ReactNode;
  description?: ReactNode;
  /** Stands at the right of the heading. */
  action?: ReactNode;
  /**
   * A place to link or scroll to; the heading has a generated id of its own.
   */
  id?: string | undefined;
  className?: string | undefined;
  children?: ReactNode;
}

/** One subject of a settings page: a heading, and its rows or whatever else below it. */
export function SettingsCard({
  title,
  description,
  action,
  children,
  className,
  id,
}: SettingsCardProps) {
  // Unique per card, so several cards on one page each take their name from their own heading.
  const titleId = useId();
  return (
    <section
      id={id}
      aria-labelledby={titleId}
      className={classes(
        'flex flex-col gap-3 rounded-lg border bg-background-primary px-4 py-3.5 text-sm',
        className,
      )}
    >
      <header className="flex items-center gap-4">
        <div className="min-w-0 flex-1">
          <h2 id={titleId} className="text-md font-semibold">
            {title}
          </h2>
          {description && <p className="text-xs text-text-secondary">{description}</p>}
        </div>
        {action && <div className="flex shrink-0 items-center gap-2">{action}</div>}
      </header>
      {children && (
        <div className="has-[>[data-slot=setting-row]:last-child]:-mb-1.5">{children}</div>
      )}
    </section>
  );
}

/** What ties a control to the words of its row. */
interface Labelling {
  'aria-labelledby': string;
  'aria-describedby': string | undefined;
}

/**
 * A control given as plain content gets no labelling from the row and must bring its own name.
 */
interface SettingRowProps {
  label: ReactNode;
  description?: ReactNode;
  /** Stands at the right. A control without words of its own takes those of the row. */
  control?: ReactNode | ((labelling: Labelling) => ReactNode);
  /** Stands below, over the whole width: a field, a failure. */
  children?: ReactNode;
}

export function SettingRow({ label, description, control, children }: SettingRowProps) {
  const id = useId();
  // With an id of "x" the label gets "x-label" and the description "x-description". Without a
  // description the second is undefined, so the control does not refer to an element that is not
  // drawn.
  const labelling = {
    'aria-labelledby': `${id}-label`,
    'aria-describedby': description ? `${id}-description` : undefined,
  };
  // The data-slot is more than a mark: the card pulls its lower edge up by 1.5 spacing steps when
  // its last direct child carries it.
  return (
    <div
      data-slot="setting-row"
      className="grid min-h-13 content-center gap-2 border-t py-2 text-sm"
    >
      <div className="flex min-w-0 items-center gap-4">
        <div className="min-w-0 flex-1">
          <div id={labelling['aria-labelledby']}>{label}</div>
          {description && (
            <div id={labelling['aria-describedby']} className="text-xs text-text-secondary">
              {description}
            </div>
          )}
        </div>
        {control && (
          <div className="flex shrink-0 items-center gap-2">
            {typeof control === 'function' ? control(labelling) : control}
          </div>
        )}
      </div>
      {children}
    </div>
  );
}

interface SwitchRowProps extends Omit<SettingRowProps, 'control'> {
  checked: boolean;
  disabled?: boolean | undefined;
  /**
   * Gets only the new state; the event details that Base UI passes along stop here.
   */
  onChange: (checked: boolean) => void;
}

/**
 * `control` is left out of the props because the row fills it itself; label, description and
 * children pass through unchanged.
 */
export function SwitchRow({ checked, disabled = false, onChange, ...row }: SwitchRowProps) {
  return (
    <SettingRow
      {...row}
      control={(labelling) => (
        <Switch
          {...labelling}
          checked={checked}
          disabled={disabled}
          onCheckedChange={(value) => onChange(value)}
        />
      )}
    />
  );
}
