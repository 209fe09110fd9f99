import { createContext, type ReactNode, use } from 'react';
import { createPortal } from 'react-dom';

/** The end of a file tab's header; undefined outside a file tab. */
export const FileActionsSlot = createContext<HTMLElement | null | undefined>(undefined);

/** Puts a button of a tab's body, such as "编辑", into the tab's header, after the tab's own. */
export function FileActions({ children }: { children: ReactNode }) {
  const slot = use(FileActionsSlot);
  return slot === undefined ? children : slot && createPortal(children, slot);
}
