/*
 * Draws the status badge and the icon of an account row, choosing tone and logo from the row's
 * data alone.
 */
import { AppMark } from '../../composer/home/AppMark.tsx';
import { Badge } from '../../shell/ui/Badge.tsx';
import { ConnectorLogo } from '../connectors/ConnectorLogo.tsx';
import type { OpsAccountRow, OpsStatus } from './opsAccounts.ts';

const tones = {
  已连接: 'success',
  即将到期: 'warning',
  已失效: 'danger',
  连接中: 'info',
  已停用: 'neutral',
  待连接: 'neutral',
  待核验: 'warning',
} as const satisfies Record<OpsStatus, string>;

export const OpsStatusBadge = ({ status }: { status: OpsStatus }) => (
  <Badge tone={tones[status]}>{status}</Badge>
);

export function OpsRowIcon({ row: { connector } }: { row: OpsAccountRow }) {
  // Matrix rows carry no connector, so they fall back to the matrix mark.
  if (!connector) return <AppMark id="matrix" compact />;
  return <ConnectorLogo name={connector} className="size-8" />;
}
