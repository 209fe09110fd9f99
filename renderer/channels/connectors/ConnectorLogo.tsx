import {
  Archive,
  BookOpenText,
  Clapperboard,
  Feather,
  FolderTree,
  Megaphone,
  Table2,
} from 'lucide-react';
import { type ConnectorId, isConnectorId } from '../../../shared/connectorCatalog.ts';
import { classes } from '../../shell/classes.ts';
import { type Art, featureArtFor } from '../../settings/icons/featureArt.ts';
import { ArtDrawing, ExtensionIcon, FeatureArt } from '../../settings/icons/OrvaneFeatureIcon.tsx';

const onWhite = (glyph: Art['glyph'], colour: string): Art => ({
  glyph,
  colour,
  drawn: 'white tile',
});

/** Marks of our own: each tells its service from the others without copying a brand. */
const connectorMarks: Readonly<Record<ConnectorId, Art>> = {
  feishu: onWhite(Feather, '#2d62c4'),
  'tencent-docs': onWhite(BookOpenText, '#1c7a9c'),
  wps: onWhite(Table2, '#c0392b'),
  'wechat-publisher': onWhite(Megaphone, '#12874a'),
  'wecom-documents': onWhite(FolderTree, '#3f6f8f'),
  'wecom-archive': onWhite(Archive, '#8a5a16'),
  sorvel: onWhite(Clapperboard, '#7443b5'),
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

/** The same for the same name. */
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
  if (!mark && (icon || featureArtFor(name))) {
    return <FeatureArt name={name} icon={icon} className={className} />;
  }
  const [letter = '·'] = label.trim();
  return (
    <span
      aria-hidden
      className={classes(
        '@container relative grid shrink-0 place-items-center overflow-hidden rounded-[24%]',
        // White on a white page still has an edge.
        mark &&
          'after:absolute after:inset-0 after:rounded-[inherit] after:inset-ring after:inset-ring-black/10',
        className,
      )}
      style={mark ? undefined : { background: `hsl(${hueOf(name)} 45% 48% / 20%)` }}
    >
      {mark ? (
        <ArtDrawing art={mark} />
      ) : custom ? (
        <span className="text-[49cqi] leading-none">{letter.toLocaleUpperCase()}</span>
      ) : (
        <ExtensionIcon name={name} className="size-[58%]" />
      )}
    </span>
  );
}
