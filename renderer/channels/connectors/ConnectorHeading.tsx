/*
 * Renders one line with a connector's logo, its title and, when `state` is not empty, a badge in
 * the given tone; without a title of its own it takes the one from the catalogue.
 */
import { type ConnectorId, connectorCatalog } from '../../../shared/connectorCatalog.ts';
import { Badge } from '../../shell/ui/Badge.tsx';
import { ConnectorLogo } from './ConnectorLogo.tsx';

interface ConnectorHeadingProps {
  id: ConnectorId;
  title?: string;
  state?: string;
  tone?: 'neutral' | 'success' | 'danger';
}

export function ConnectorHeading({
  id,
  title = connectorCatalog[id].title,
  state,
  tone = 'neutral',
}: ConnectorHeadingProps) {
  return (
    <span className="flex items-center gap-2.5">
      <ConnectorLogo name={id} className="size-7" />
      <span className="min-w-0 truncate">{title}</span>
      {state && <Badge tone={tone}>{state}</Badge>}
    </span>
  );
}
