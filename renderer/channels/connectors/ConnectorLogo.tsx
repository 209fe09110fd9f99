import { Archive, BookOpenText, Feather, FolderTree, Megaphone, Table2 } from 'lucide-react';
import { type ConnectorId, isConnectorId } from '../../../shared/connectorCatalog.ts';
import { classes } from '../../shell/classes.ts';
import { type Art, featureArtFor, onWhite, sorvelArt } from '../../settings/icons/featureArt.ts';
import { ArtTile, ExtensionIcon, FeatureArt } from '../../settings/icons/OrvaneFeatureIcon.tsx';

/** Marks of our own: each tells its service from the others without copying a brand. */
const connectorMarks: Readonly<Record<ConnectorId, Art>> = {
  feishu: onWhite(Feather, '#2d62c4'),
  'tencent-docs': onWhite(BookOpenText, '#1c7a9c'),
  wps: onWhite(Table2, '#c0392b'),
  'wechat-publisher': onWhite(Megaphone, '#12874a'),
  'wecom-documents': onWhite(FolderTree, '#3f6f8f'),
  'wecom-archive': onWhite(Archive, '#8a5a16'),
  sorvel: sorvelArt,
};

const connectorAliases = new Map<string, ConnectorId>([
  ['lark', 'feishu'],
  ['飞书', 'feishu'],
  ['腾讯文档', 'tencent-docs'],
  ['kdocs', 'wps'],
  ['wps365', 'wps'],
  ['金山文档', 'wps'],
  ['微信公众号', 'wechat-publisher'],
  ['wecom', 'wecom-documents'],
  ['企业微信', 'wecom-documents'],
]);

function findMark(name: string): Art | undefined {
  const key = name.toLowerCase().replace(/^orvane-(remote-)?/, '');
  const id = isConnectorId(key) ? key : connectorAliases.get(key);
  return id && connectorMarks[id];
}

/** A name has the same hue everywhere. */
function hueOf(name: string): number {
  return Array.from(name).reduce((hue, sign) => (hue * 31 + sign.charCodeAt(0)) % 360, 0);
}

interface ConnectorLogoProps {
  /** The id or another name of a connector, or the name of an extension. */
  name: string;
  /** Its first letter stands for a `custom` connector. */
  label?: string;
  custom?: boolean;
  /** The address of a picture from a catalogue. */
  icon?: string | undefined;
  className?: string;
}

export function ConnectorLogo({
  name,
  label = name,
  custom = false,
  icon,
  className = 'size-10',
}: ConnectorLogoProps) {
  const mark = findMark(name);
  if (mark) return <ArtTile art={mark} className={className} />;
  if (icon || featureArtFor(name)) {
    return <FeatureArt name={name} icon={icon} className={className} />;
  }
  if (!custom) return <ExtensionIcon name={name} className={className} />;
  const [letter = '·'] = label.trim();
  return (
    <span
      aria-hidden
      className={classes(
        '@container grid shrink-0 place-items-center overflow-hidden rounded-[24%]',
        className,
      )}
      style={{ background: `hsl(${hueOf(name)} 45% 48% / 20%)` }}
    >
      <span className="text-[49cqi] leading-none">{letter.toLocaleUpperCase()}</span>
    </span>
  );
}
