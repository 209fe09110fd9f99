import { app } from 'electron';

/** Where releases come from, and whose signature their archives carry. */
export interface ReleaseSource {
  owner: string;
  repository: string;
  /** The host of the feed. */
  host: string;
  protocol: 'https' | 'http';
  /** The interface that describes the newest release. */
  api: string;
  /** The public half of an Ed25519 key, in PEM form. */
  publicKey: string;
}

/**
 * Whoever publishes a build fills this in; as long as `owner` is empty nothing is ever fetched. How
 * to sign a release stands in `tools/signRelease.ts`.
 */
const buildSource: ReleaseSource = {
  owner: '',
  repository: '',
  host: 'github.com',
  protocol: 'https',
  api: 'https://api.github.com',
  publicKey: '',
};

/** A build under development takes `ORVANE_RELEASES`, the same record as JSON text. */
export function releaseSource(): ReleaseSource | undefined {
  const setting = app.isPackaged ? undefined : process.env['ORVANE_RELEASES'];
  const source: ReleaseSource = setting
    ? { ...buildSource, ...(JSON.parse(setting) as Partial<ReleaseSource>) }
    : buildSource;
  return source.owner && source.repository && source.publicKey ? source : undefined;
}
