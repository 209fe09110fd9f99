import { Component, type ReactNode } from 'react';

interface PlainOnFailureProps {
  text: string;
  /** The same text with its formatting. */
  children: ReactNode;
}

/** A stored text that cannot be formatted would otherwise end the window each time it is shown. */
export class PlainOnFailure extends Component<PlainOnFailureProps, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown): void {
    console.error('Error processing content:', error);
  }

  override render(): ReactNode {
    const { text, children } = this.props;
    return this.state.hasFailed ? <p className="whitespace-pre-wrap">{text}</p> : children;
  }
}
