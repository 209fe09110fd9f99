import type { ReactNode } from 'react';
import { detectTextDirection } from '../../shell/texts/textDirection.ts';

interface UserBubbleProps {
  /** The words of the user, which say where lines begin. */
  text: string;
  children: ReactNode;
}

export function UserBubble({ text, children }: UserBubbleProps) {
  return (
    <div
      dir={detectTextDirection(text)}
      className="user-message-bubble max-w-full min-w-0 rounded-xl bg-background-tertiary px-3.5 py-2"
    >
      {children}
    </div>
  );
}
