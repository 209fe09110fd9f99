/*
 * Draws the tiles of skills, apps and extensions, and the smaller icons that stand for them in
 * lists. FeatureArt prefers a picture from an address and falls back to art found by name, also
 * when the picture fails to load. The list icons go through drawExtensionIcon, which tries a
 * browser logo, then named art, then a table of glyphs, and ends with the glyph its caller passes.
 * Apart from the logos, everything is wrapped in a Tile, which sets the size and clips the
 * corners.
 */
import {
  BookOpen,
  Brain,
  ChartColumn,
  Code,
  Files,
  ListChecks,
  type LucideIcon,
  Network,
  Pin,
  Puzzle,
  ScanSearch,
  Search,
  SquareTerminal,
} from 'lucide-react';
import { type ComponentType, type ReactNode, useState } from 'react';
import { classes } from '../../shell/classes.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { ChromeLogo, EdgeLogo, QqBrowserLogo } from './browserLogos.tsx';
import { type Art, fallbackArt, featureArtFor } from './featureArt.ts';

/**
 * Fills its parent and inherits the rounding, so the size and the corners are decided by the Tile
 * around it.
 */
export function ArtDrawing({ art: { glyph: Glyph, colour, drawn } }: { art: Art }) {
  // A full bleed ground takes the art's own colour, which is why the glyph on it has to be white:
  // in its own colour it would vanish.
  const grounds = {
    inset: 'var(--color-background-tertiary)',
    'white tile': 'white',
    'full bleed': colour,
  };
  return (
    <span
      className={classes(
        'grid size-full place-items-center rounded-[inherit]',
        // White on a white page still has an edge.
        drawn === 'white tile' && 'inset-ring inset-ring-black/10',
      )}
      style={{ background: grounds[drawn], color: drawn === 'full bleed' ? 'white' : colour }}
    >
      <Glyph className="size-[70%]" strokeWidth={1.75} />
    </span>
  );
}

interface TileProps {
  className: string;
  children: ReactNode;
}

const Tile = ({ className, children }: TileProps) => (
  <span aria-hidden className={classes('block shrink-0 overflow-hidden rounded-[24%]', className)}>
    {children}
  </span>
);

/** The tile of something that has its picture from the screen that names it. */
export const ArtTile = ({ art, className }: { art: Art; className: string }) => (
  <Tile className={className}>
    <ArtDrawing art={art} />
  </Tile>
);

interface FeatureArtProps {
  name: string;
  /** The address of a picture from a catalogue. */
  icon?: string | undefined;
  className?: string;
  /** The app was made on this machine. */
  local?: boolean;
}

/** The tile of a skill, an app or an extension. */
export function FeatureArt({ name, icon, className = 'size-10', local = false }: FeatureArtProps) {
  // Addresses are kept instead of a flag, so a new address still gets its try while a failed one
  // is not requested again as long as the tile is mounted.
  const [failed, setFailed] = useState<readonly string[]>([]);
  return (
    <Tile className={className}>
      {icon && !failed.includes(icon) ? (
        <img
          src={icon}
          alt=""
          draggable={false}
          referrerPolicy="no-referrer"
          className="size-full object-contain"
          onError={() => setFailed([...failed, icon])}
        />
      ) : (
        <ArtDrawing art={fallbackArt(name, local)} />
      )}
    </Tile>
  );
}

const browserLogos = new Map<string, ComponentType<{ className: string }>>([
  ['orvane-browser', EdgeLogo],
  ['orvane-browser-chrome', ChromeLogo],
  ['orvane-browser-qq', QqBrowserLogo],
]);

/** Names that have art are not listed: the art comes first. */
const extensionIconTable = new Map([
  ['developer', SquareTerminal],
  ['computercontroller', Files],
  ['summarize', Files],
  ['orvane-search', Search],
  ['orvane-channels', kindIcons.connector],
  ['chatrecall', Search],
  ['tutorial', BookOpen],
  ['nimbrel-doc-guide', BookOpen],
  ['orvane-knowledge', kindIcons.knowledge],
  ['autovisualiser', ChartColumn],
  ['memory', Brain],
  ['analyze', ScanSearch],
  ['todo', ListChecks],
  ['apps', kindIcons.app],
  ['scheduler', kindIcons.schedule],
  ['summon', Network],
  ['code_execution', Code],
  ['tom', Pin],
]);

function drawExtensionIcon(name: string, className: string, Other: LucideIcon) {
  // The logo has to come before the art: featureArtFor strips the prefix of orvane-browser and
  // would answer with the art of browser. This lookup is exact, upper and lower case included.
  const Logo = browserLogos.get(name);
  if (Logo) return <Logo className={className} />;
  // FeatureArt repeats this lookup with the same name, so without an address it draws the art
  // found here.
  if (featureArtFor(name)) return <FeatureArt name={name} className={className} />;
  const lower = name.toLowerCase();
  // The lower-cased name goes first, because keys such as code_execution keep their separator.
  // Only then are separators dropped, which turns "Chat Recall" into chatrecall.
  const Glyph =
    extensionIconTable.get(lower) ??
    extensionIconTable.get(lower.replaceAll(/[\s_-]/g, '')) ??
    Other;
  const art: Art = { glyph: Glyph, colour: 'var(--color-text-secondary)', drawn: 'inset' };
  return <ArtTile art={art} className={className} />;
}

interface ExtensionIconProps {
  name: string;
  className?: string;
}

/**
 * A browser logo is drawn without a Tile, so shrink-0 has to be passed along here.
 */
export const ExtensionIcon = ({ name, className = 'size-5' }: ExtensionIconProps) =>
  drawExtensionIcon(name, classes('shrink-0', className), Puzzle);

/** The icon of a skill in a list: that of the extension it belongs to, if there is one. */
export const SkillIcon = ({ name, className = 'size-5' }: ExtensionIconProps) =>
  drawExtensionIcon(name, classes('shrink-0', className), kindIcons.skill);
