/*
 * Shows a program that a tool call ran: first its graph of tool calls as plain lines, then its
 * source in a section that starts closed.
 */
import { redactSecrets } from '../../../shared/secretPatterns.ts';
import { useIntl } from '../../shell/i18n.ts';
import { CollapsibleSection } from './CollapsibleSection.tsx';
import { FencedCode } from '../markdown/FencedCode.tsx';
import { toolGraphLines } from './toolCallDetails.ts';
import { toolCallWithResponseMessages } from './toolCallMessages.ts';
import { OutputText } from './toolOutput.tsx';

interface CodeExecutionViewProps {
  toolGraph?: readonly unknown[] | undefined;
  code?: string | undefined;
}

export function CodeExecutionView({ toolGraph, code }: CodeExecutionViewProps) {
  const { formatMessage } = useIntl();
  // The graph's lines are joined before redactSecrets, so it sees the whole text at once. Only
  // undefined hides the code, so an empty program still gets its section.
  return (
    <>
      {toolGraph && <OutputText text={redactSecrets(toolGraphLines(toolGraph).join('\n'))} />}
      {code !== undefined && (
        <CollapsibleSection label={formatMessage(toolCallWithResponseMessages.code)}>
          <FencedCode language="javascript">{redactSecrets(code)}</FencedCode>
        </CollapsibleSection>
      )}
    </>
  );
}
