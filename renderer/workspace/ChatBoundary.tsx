/*
 * Catches render errors of a chat and holds them back while there are unsaved edits. Once there
 * are none, Failure throws the error again, and React passes it to the next boundary above.
 */
import { Component, type ReactNode } from 'react';
import { useHasUnsavedEdits } from '../shell/navigation/unsavedEdits.ts';
import { TabNote } from './tabs/TabNote.tsx';

function Failure({ error }: { error: unknown }) {
  if (!useHasUnsavedEdits()) throw error;
  return (
    <div className="flex h-full">
      <TabNote isAlert>程序出现错误，请先保存正在编辑的文件。</TabNote>
    </div>
  );
}

interface ChatBoundaryProps {
  onFailure: () => void;
  children: ReactNode;
}

/** A chat that cannot be drawn brings the window's error screen only when that costs no edits. */
export class ChatBoundary extends Component<ChatBoundaryProps, { failure?: { error: unknown } }> {
  override state: { failure?: { error: unknown } } = {};

  static getDerivedStateFromError(error: unknown) {
    // The error is wrapped so that even a thrown null or undefined counts as a failure.
    return { failure: { error } };
  }

  override componentDidCatch(): void {
    this.props.onFailure();
  }

  override render() {
    const { failure } = this.state;
    return failure ? <Failure {...failure} /> : this.props.children;
  }
}
