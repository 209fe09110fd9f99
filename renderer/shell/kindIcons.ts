import {
  BookOpen,
  Blocks,
  CalendarClock,
  Folder,
  LayoutGrid,
  LibraryBig,
  type LucideIcon,
  Plug,
  UserRound,
  UsersRound,
  Workflow,
} from 'lucide-react';

/** The icon of each kind of thing, the same on every screen that names one. */
export const kindIcons = {
  app: LayoutGrid,
  connector: Plug,
  expert: UserRound,
  folder: Folder,
  /** What teams collect and chats look things up in. */
  knowledge: BookOpen,
  /** The user's own files. */
  library: LibraryBig,
  schedule: CalendarClock,
  skill: Blocks,
  team: UsersRound,
  workflow: Workflow,
} as const satisfies Record<string, LucideIcon>;
