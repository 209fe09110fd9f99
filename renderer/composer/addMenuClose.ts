import { createContext } from 'react';

/** Closes the menu that a selector stands in; undefined for one that stands alone. */
export const addMenuCloseContext = createContext<(() => void) | undefined>(undefined);
