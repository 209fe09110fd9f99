/*
 * Draws an app's picture in one of two sizes. The id chooses between built-in art, a connector's
 * logo and the general feature art, which also gets the catalogue picture.
 */
import { Waypoints } from 'lucide-react';
import { ConnectorLogo } from '../../channels/connectors/ConnectorLogo.tsx';
import type { Art } from '../../settings/icons/featureArt.ts';
import { ArtTile, FeatureArt } from '../../settings/icons/OrvaneFeatureIcon.tsx';

const matrixArt: Art = { glyph: Waypoints, colour: '#d9480f', drawn: 'full bleed' };

interface AppMarkProps {
  id: string;
  /** The address of a picture from the catalogue. */
  icon?: string;
  compact?: boolean;
  /** The app was made on this machine. */
  local?: boolean;
}

export function AppMark({ id, icon, compact = false, local = false }: AppMarkProps) {
  const size = compact ? 'size-8' : 'size-14';
  // An app made on this machine may bear the same id; it must not get the built-in art.
  if (!local && id === 'matrix') return <ArtTile art={matrixArt} className={size} />;
  const isSorvel = !local && id === 'sorvel';
  // Ids without a mark of their own get a prefix: "notes" becomes "mark-notes", and so does a
  // local "sorvel" become "mark-sorvel".
  return (
    <span
      data-app-mark={isSorvel || id === 'office' ? id : `mark-${id}`}
      className="block shrink-0"
    >
      {isSorvel ? (
        <ConnectorLogo name={id} className={size} />
      ) : (
        <FeatureArt name={id} icon={icon} local={local} className={size} />
      )}
    </span>
  );
}
