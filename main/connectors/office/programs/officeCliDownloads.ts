import { readSetting } from '../../../cloud/serviceOrigin.ts';
import type { OfficeCliId } from '../officeConnectors.ts';

interface CliDownload {
  executable: string;
  /** The addresses of one and the same zip, tried in this order. */
  mirrors: readonly string[];
  /** The SHA-256 in lower-case hex. Without it nothing is downloaded. */
  digest: string;
}

/**
 * The makers' tools for Windows x64: Lark 1.0.101, KDocs 2.9.0 and WPS 365 0.3.6. Their addresses
 * and digests are to be filled in by whoever publishes a build.
 */
const published: Record<OfficeCliId, CliDownload> = {
  feishu: { executable: 'lark-cli.exe', mirrors: [], digest: '' },
  kdocs: { executable: 'kdocs-cli.exe', mirrors: [], digest: '' },
  wps365: { executable: 'wps365-cli.exe', mirrors: [], digest: '' },
};

/** In development `ORVANE_FEISHU_CLI` and its like name another zip: `<address>#<digest>`. */
export function officeCliDownload(connector: OfficeCliId): CliDownload {
  const { executable, ...build } = published[connector];
  const [mirror, digest = ''] = readSetting(`ORVANE_${connector.toUpperCase()}_CLI`).split('#');
  return { executable, ...(mirror ? { mirrors: [mirror], digest } : build) };
}
