import { Waypoints } from 'lucide-react';
import { classes } from '../../shell/classes.ts';
import { FeatureArt } from '../../settings/icons/OrvaneFeatureIcon.tsx';

interface AppMarkProps {
  id: string;
  /** The address of a picture from the catalogue. */
  icon?: string;
  compact?: boolean;
  /** The app was made on this machine. */
  local?: boolean;
}

/** The picture of an app. */
export function AppMark({ id, icon, compact = false, local = false }: AppMarkProps) {
  const size = compact ? 'size-8' : 'size-14';
  if (id === 'matrix' && !local) {
    return (
      <span
        aria-hidden
        className={classes(
          'grid shrink-0 place-items-center rounded-[24%] bg-[#d9480f] text-white',
          size,
        )}
      >
        <Waypoints className="size-[62%]" strokeWidth={1.75} />
      </span>
    );
  }
  return (
    <span data-app-mark={id === 'office' ? 'office' : `mark-${id}`} className="shrink-0">
      <FeatureArt name={id} icon={icon} local={local} className={size} />
    </span>
  );
}
