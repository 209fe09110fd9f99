import { Component, type ErrorInfo, type ReactNode } from 'react';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';
import { FatalErrorScreen } from './FatalErrorScreen.tsx';
import { logRenderError } from './logRenderError.ts';

interface ErrorBoundaryProps {
  children: ReactNode;
}

/** Shows the fatal screen in place of an application that cannot be drawn. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { error: string | undefined }> {
  override state: { error: string | undefined } = { error: undefined };

  static getDerivedStateFromError(error: unknown) {
    return { error: getErrorMessage(error, 'Unknown error') || 'Unknown error' };
  }

  override componentDidCatch(error: unknown, info: ErrorInfo): void {
    logRenderError(error, info);
  }

  override render() {
    const { error } = this.state;
    return error === undefined ? this.props.children : <FatalErrorScreen error={error} />;
  }
}
