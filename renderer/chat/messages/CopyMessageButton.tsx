/*
 * Copies a message to the clipboard, with its formatting when the drawn element is at hand and as
 * plain text otherwise. The button, in either of its two looks, shows the copied state only after
 * copyMessage has returned true.
 */
import { Check, Copy } from 'lucide-react';
import type { RefObject } from 'react';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { markupToCopy } from './copyMarkup.ts';
import { useCopied } from '../useCopied.ts';

const messageCopyLinkMessages = defineMessages({
  copy: { id: 'messageCopyLink.copy', defaultMessage: 'Copy' },
  copied: { id: 'messageCopyLink.copied', defaultMessage: 'Copied!' },
});

/**
 * Does not reject: a failure is logged and ends in false. If the formatted copy fails, for
 * instance because the clipboard refuses HTML, the plain text is tried on its own.
 */
async function copyMessage(text: string, content: Element | null | undefined): Promise<boolean> {
  const { clipboard } = navigator;
  try {
    if (content) {
      // Both forms go into one item, so the program that pastes can choose the one it understands.
      const forms = { 'text/plain': text, 'text/html': markupToCopy(content) };
      await clipboard.write([new ClipboardItem(forms)]);
    } else {
      await clipboard.writeText(text);
    }
    return true;
  } catch (error) {
    console.error('Failed to copy text: ', error);
  }
  try {
    await clipboard.writeText(text);
    return true;
  } catch (error) {
    console.error('Failed to copy text (fallback): ', error);
    return false;
  }
}

interface CopyMessageButtonProps {
  text: string;
  /** The drawn message: other programs get its formatting. */
  contentRef?: RefObject<Element | null> | undefined;
  /** Shows only an icon. */
  compact?: boolean;
}

export function CopyMessageButton({ text, contentRef, compact = false }: CopyMessageButtonProps) {
  const { formatMessage } = useIntl();
  const [isCopied, showCopied] = useCopied();
  const label = formatMessage(messageCopyLinkMessages[isCopied ? 'copied' : 'copy']);
  const Icon = isCopied ? Check : Copy;

  async function copy() {
    // The ref is read at the click, when the element exists; during drawing it may still be empty.
    if (await copyMessage(text, contentRef?.current)) showCopied();
  }

  if (compact) {
    return (
      <IconButton size="sm" label={label} onClick={() => void copy()}>
        <Icon aria-hidden />
      </IconButton>
    );
  }
  return (
    <button
      type="button"
      title={label}
      className="inline-flex min-h-6 items-center gap-1 rounded-sm hover:text-text-primary"
      onClick={() => void copy()}
    >
      <Icon aria-hidden className="size-3" />
      {label}
    </button>
  );
}
