import { Component, type ReactNode } from 'react';
import { TabNote } from './TabNote.tsx';

interface TabBoundaryProps {
  onFailure: () => void;
  children: ReactNode;
}

/** A tab that cannot be drawn must not take the window with it, and the edits of the others. */
export class TabBoundary extends Component<TabBoundaryProps, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(): void {
    this.props.onFailure();
  }

  override render() {
    if (!this.state.hasFailed) return this.props.children;
    return <TabNote isAlert>无法显示此内容，请关闭后重新打开。</TabNote>;
  }
}
