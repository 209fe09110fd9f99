import type { ProjectPlace } from '../../../shared/files.ts';

/** What both editors get from their tab. */
export interface EditorProps {
  file: File;
  /** The file as the user picked it; absent for a file of the project. */
  source: File | undefined;
  project: ProjectPlace | undefined;
  /** Whether the editor's tab is on the screen: also false while the panel or its chat is hidden. */
  active: boolean;
  /** The panel does the rest: it keeps the tab, and asks before the tab or the window closes. */
  status: (dirty: boolean, busy: boolean) => void;
  onSaved: (file: File) => void;
}
