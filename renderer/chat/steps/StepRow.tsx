/*
 * Draws one step as a line with an icon, a label and an optional detail. The same line serves in
 * two frames: with children it is the summary of a disclosure, without them a plain row that can't
 * be opened. The status picks the icon and its accessible name, and a pending step gets a border
 * so that it stands out.
 */
import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ToolCallStatus } from '../../agent/activity/toolActivity.ts';
import { classes } from '../../shell/classes.ts';
import { Disclosure, DisclosureBody, disclosureLine } from '../../shell/ui/Disclosure.tsx';
import { stepStatusIcons } from './stepStatus.ts';

interface StepRowProps {
  /**
   * Also written to data-status on the outer element.
   */
  status: ToolCallStatus;
  label: ReactNode;
  detail?: ReactNode;
  /** Takes the place of the status icon while all is well. */
  icon?: LucideIcon | undefined;
  iconClassName?: string | undefined;
  /**
   * Becomes the tooltip of a plain row, and is handed to Disclosure when the row can be opened.
   */
  hint?: string | undefined;
  defaultOpen?: boolean;
  /** What the row folds out. */
  children?: ReactNode;
}

/** One line of a task: what is done, how it goes, and more when it is opened. */
export function StepRow({
  status,
  label,
  detail,
  icon,
  iconClassName,
  hint,
  defaultOpen = false,
  children,
}: StepRowProps) {
  // Its label names the icon even when the caller's own icon is drawn, so the status can still be
  // read out.
  const look = stepStatusIcons[status];
  // Only success and running let the caller's icon through. A globe given to a failed step is
  // replaced by the error icon, and iconClassName is then ignored too.
  const isOwnIcon = icon !== undefined && (status === 'success' || status === 'running');
  const Icon = isOwnIcon ? icon : look.icon;
  // Label and detail are both cut off when space is short; the detail takes at most 60% of the
  // width.
  const line = (
    <>
      <Icon
        // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- it is drawn in place
        role="img"
        aria-label={look.label}
        className={classes(
          'size-[15px] shrink-0',
          isOwnIcon && 'text-text-secondary',
          isOwnIcon && status === 'running' && 'animate-[ov-pulse_1.6s_ease-in-out_infinite]',
          isOwnIcon ? iconClassName : look.className,
        )}
      />
      <span className="min-w-0 truncate text-text-primary">{label}</span>
      {detail && <span className="max-w-[60%] shrink-0 truncate">{detail}</span>}
    </>
  );
  // Either a class or false. The disclosure gets it by a spread, so that className is absent, not
  // false, when the step isn't pending.
  const frame = status === 'pending' && 'min-h-[34px]';
  // The test is for truthy children, so a caller may pass a condition such as false && <List />
  // and gets the plain row. An element that renders nothing is still truthy and makes the row
  // foldable.
  return (
    <div
      data-status={status}
      className={classes(
        'min-w-0',
        status === 'pending' && 'my-1 rounded-md border border-border-warning/55 px-2.5',
      )}
    >
      {children ? (
        <Disclosure
          summary={line}
          hint={hint}
          defaultOpen={defaultOpen}
          {...(frame && { className: frame })}
        >
          <DisclosureBody>{children}</DisclosureBody>
        </Disclosure>
      ) : (
        <div title={hint} className={classes(disclosureLine, frame)}>
          {line}
        </div>
      )}
    </div>
  );
}
