import { type ReactNode, useEffect } from 'react';
import { followPhoneAccess } from './phoneAccess.ts';

/** Finds out for the whole window whether the account has conversations on its phone. */
export function PhoneChatAccessProvider({ children }: { children: ReactNode }): ReactNode {
  useEffect(followPhoneAccess, []);
  return children;
}
