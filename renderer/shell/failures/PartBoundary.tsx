import { Component, type ErrorInfo, type ReactNode } from 'react';
import { useIntl } from '../i18n.ts';
import { Button } from '../ui/Button.tsx';
import { errorBoundaryMessages } from './errorMessages.ts';
import { logRenderError } from './logRenderError.ts';

function PartFailure({ onRetry }: { onRetry: () => void }) {
  const { formatMessage } = useIntl();
  return (
    <div
      role="alert"
      className="grid h-full min-h-40 place-content-center justify-items-center p-6"
    >
      <p className="text-text-secondary">{formatMessage(errorBoundaryMessages.errorGeneric)}</p>
      <Button variant="outline" className="mt-3" onClick={onRetry}>
        {formatMessage(errorBoundaryMessages.retry)}
      </Button>
    </div>
  );
}

/** A screen or dialog that cannot be drawn must not take the window with it, and its unsaved edits. */
export class PartBoundary extends Component<{ children: ReactNode }, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown, info: ErrorInfo): void {
    logRenderError(error, info);
  }

  override render() {
    if (!this.state.hasFailed) return this.props.children;
    return <PartFailure onRetry={() => this.setState({ hasFailed: false })} />;
  }
}
