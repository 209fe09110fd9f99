/*
 * Finds the glyph, the colour and the manner of drawing for the name of a skill, an app or an
 * extension. The pictures are listed one per row with all their ids, and the rows are turned once,
 * at load, into a map from id to art. featureArtFor normalises a name and may find nothing,
 * whereas fallbackArt has an answer for every name.
 */
import {
  AppWindow,
  Atom,
  BookOpen,
  BookText,
  Bug,
  CalendarDays,
  Camera,
  ChartColumn,
  ChevronsDown,
  CircleCheck,
  Clapperboard,
  ClipboardList,
  Clock,
  Database,
  Drama,
  File,
  FileSpreadsheet,
  FileText,
  Files,
  FlaskConical,
  Folder,
  GitPullRequest,
  GraduationCap,
  Handshake,
  HardDrive,
  Headset,
  Image,
  Lightbulb,
  Link,
  type LucideIcon,
  Megaphone,
  MessageCircle,
  MessagesSquare,
  Microscope,
  Monitor,
  Music2,
  NotebookPen,
  Palette,
  Pencil,
  PenLine,
  Presentation,
  RadioTower,
  Telescope,
  Wrench,
} from 'lucide-react';

/** A picture in a square tile: on the theme's ground, on white, or in white on its own colour. */
export interface Art {
  glyph: LucideIcon;
  /**
   * A CSS colour: a theme variable for inset art, a fixed hex value in the other two kinds.
   */
  colour: string;
  drawn: 'inset' | 'white tile' | 'full bleed';
}

/**
 * The meaning picks the theme variable, so 'info' gives var(--color-text-info) and the glyph
 * changes with the theme as its ground does.
 */
const inset = (glyph: LucideIcon, meaning: 'info' | 'success' | 'warning' | 'danger'): Art => ({
  glyph,
  colour: `var(--color-text-${meaning})`,
  drawn: 'inset',
});
export const onWhite = (glyph: LucideIcon, colour: string): Art => ({
  glyph,
  colour,
  drawn: 'white tile',
});
const fullBleed = (glyph: LucideIcon, colour: string): Art => ({
  glyph,
  colour,
  drawn: 'full bleed',
});

export const sorvelArt = onWhite(Clapperboard, '#7443b5');
/**
 * This and the next two are named because fallbackArt answers with them as well as the table.
 */
const documentArt = inset(FileText, 'info');
const clockArt = inset(Clock, 'warning');
const toolsArt = inset(Wrench, 'warning');

/**
 * Ids are split at single spaces, so a double space would add an empty id. Write them as
 * featureArtFor looks them up: in lower case, with hyphens for underscores and without the orvane-
 * prefix. If an id stood in two rows, the later row would win.
 */
const artWithIds: readonly [Art, string][] = [
  [onWhite(ChevronsDown, '#2f9e6e'), 'vue-studio vue-review vue-migrate vue-form'],
  [fullBleed(Atom, '#15718a'), 'react-studio react-render'],
  [onWhite(GitPullRequest, '#222832'), 'repo-review github-read github pr-check issue-triage'],
  [fullBleed(BookText, '#146d48'), 'tech-docs context-docs context7 api-guide'],
  [onWhite(GraduationCap, '#1c60a6'), 'ms-support ms-learn mslearn ms-guide microsoft-learn'],
  [onWhite(Drama, '#2e8b3d'), 'web-test playwright-case browser-flow'],
  [fullBleed(BookOpen, '#e0263f'), 'red-studio red-topic red-write red-review xiaohongshu'],
  [fullBleed(Music2, '#222832'), 'video-studio video-hook video-shot video-review douyin'],
  [fullBleed(MessagesSquare, '#12994f'), 'wx-studio wx-outline wx-edit'],
  [inset(Files, 'info'), 'office office-files'],
  [inset(ChartColumn, 'success'), 'data-studio chart-pick office-report-analysis'],
  [inset(FileSpreadsheet, 'success'), 'report-studio xlsx-audit'],
  [inset(Megaphone, 'danger'), 'brand-studio campaign'],
  [inset(Handshake, 'warning'), 'sales-studio lead-map'],
  [inset(Folder, 'warning'), 'data-clean'],
  [documentArt, 'word-layout doc-examples'],
  [clockArt, 'clock'],
  [inset(FlaskConical, 'success'), 'test-boundary'],
  [inset(Image, 'success'), 'image image-generation'],
  [inset(Presentation, 'danger'), 'ppt-story presentation funnel'],
  [inset(Telescope, 'info'), 'web-search fact-check'],
  [inset(Headset, 'info'), 'support-faq'],
  [inset(NotebookPen, 'info'), 'meeting-brief'],
  [inset(ClipboardList, 'success'), 'weekly-report'],
  [inset(Microscope, 'danger'), 'research-brief'],
  [inset(Pencil, 'warning'), 'office-decision-note sales-note'],
  [inset(Lightbulb, 'warning'), 'brand-voice'],
  [inset(Monitor, 'info'), 'desktop responsive'],
  [inset(HardDrive, 'warning'), 'computer'],
  [inset(RadioTower, 'danger'), 'media-operations'],
  [inset(AppWindow, 'info'), 'browser web-perf'],
  [toolsArt, 'dependency'],
  [inset(CalendarDays, 'danger'), 'content-plan'],
  [sorvelArt, 'sorvel'],
  [inset(Camera, 'info'), 'sorvel-storyboard'],
  [inset(Database, 'info'), 'sql-review'],
  [inset(Palette, 'danger'), 'sorvel-visual-brief'],
  [inset(Bug, 'danger'), 'ui-a11y'],
  [inset(CircleCheck, 'success'), 'retro'],
  [inset(File, 'danger'), 'pdf-check'],
  [inset(PenLine, 'info'), 'release-note'],
  [inset(Link, 'info'), 'link'],
  [inset(MessageCircle, 'success'), 'chat'],
];

/**
 * Without "as const" the pair would be typed as an array, not as the key and value that Map
 * expects.
 */
const featureArtTable = new Map(
  artWithIds.flatMap(([art, ids]) => ids.split(' ').map((id) => [id, art] as const)),
);

export function featureArtFor(name: string): Art | undefined {
  // This comes before the prefix is cut, since the pattern below knows only lower case and
  // hyphens. Orvane-Remote-Vue_Studio thus ends as vue-studio. Spaces stay, so "vue studio" finds
  // nothing.
  const id = name.toLowerCase().replaceAll('_', '-');
  return featureArtTable.get(id.replace(/^orvane-(remote-)?/, ''));
}

/** What stands for something without a picture of its own; `local` for apps made on this machine. */
export function fallbackArt(name: string, local: boolean): Art {
  // The table is consulted only for names that are not local.
  if (!local) return featureArtFor(name) ?? documentArt;
  // The word may touch digits and signs but no letters, in either case, because the i flag also
  // covers the two lookarounds.
  return /(?<![a-z])clock(?![a-z])/i.test(name) ? clockArt : toolsArt;
}
