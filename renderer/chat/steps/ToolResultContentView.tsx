/*
 * Shows one item of a tool result according to its shape: text first, then an image built as a
 * data URL, and anything else as text from `redactToolValue`. An image that fails to load
 * disappears.
 */
import { useState } from 'react';
import { redactSecrets } from '../../../shared/secretPatterns.ts';
import { redactToolValue } from '../../agent/activity/toolActivity.ts';
import { useIntl } from '../../shell/i18n.ts';
import { printedText } from './printedText.ts';
import { toolCallWithResponseMessages } from './toolCallMessages.ts';
import { OutputText } from './toolOutput.tsx';
import { ForeignImage } from '../../shell/ui/ForeignImage.tsx';

interface ToolResultContentViewProps {
  result: object;
  /** It is the output of a command. */
  isPrinted?: boolean;
}

export function ToolResultContentView({ result, isPrinted = false }: ToolResultContentViewProps) {
  if ('text' in result && typeof result.text === 'string') {
    // Both readers redact secrets. `printedText` first removes terminal codes and overwritten line
    // states, which only command output is expected to hold.
    const read = isPrinted ? printedText : redactSecrets;
    return <OutputText text={read(result.text).trim()} />;
  }
  if (
    'data' in result &&
    typeof result.data === 'string' &&
    'mimeType' in result &&
    typeof result.mimeType === 'string' &&
    result.mimeType.startsWith('image')
  ) {
    return <ResultImage src={`data:${result.mimeType};base64,${result.data}`} />;
  }
  return <OutputText text={redactToolValue('', result)} />;
}

function ResultImage({ src }: { src: string }) {
  const { formatMessage } = useIntl();
  // Keeps the source that failed instead of a flag, so a different `src` is tried at once without
  // resetting the state.
  const [failedSrc, setFailedSrc] = useState<string>();
  if (failedSrc === src) return null;
  return (
    <ForeignImage
      src={src}
      alt={formatMessage(toolCallWithResponseMessages.toolResultAlt)}
      className="max-h-80 max-w-full rounded-md border object-contain"
      onError={() => {
        console.error('Failed to load image');
        setFailedSrc(src);
      }}
    />
  );
}
