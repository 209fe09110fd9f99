import type { ErrorInfo } from 'react';
import { redactSecrets } from '../../../shared/secretPatterns.ts';
import { getErrorMessage } from '../../agent/connection/agentErrors.ts';

export function logRenderError(error: unknown, { componentStack }: ErrorInfo): void {
  const text = getErrorMessage(error, 'Unknown error');
  window.desktopBridge?.logInfo(redactSecrets(`[RENDER ERROR] ${text}${componentStack ?? ''}`));
}
