/*
 * Shows an image as a button that switches between a small and a larger size, or a short text once
 * the image has failed to load. A failure ends the button altogether, so a broken image cannot be
 * expanded.
 */
import { useState } from 'react';
import { classes } from '../../shell/classes.ts';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { ForeignImage } from '../../shell/ui/ForeignImage.tsx';

const imagePreviewMessages = defineMessages({
  unableToLoad: { id: 'imagePreview.unableToLoad', defaultMessage: 'Unable to load image' },
  altText: { id: 'imagePreview.altText', defaultMessage: 'nimbrel image' },
  clickToCollapse: { id: 'imagePreview.clickToCollapse', defaultMessage: 'Click to collapse' },
  clickToExpand: { id: 'imagePreview.clickToExpand', defaultMessage: 'Click to expand' },
});

export function ImagePreview({ src }: { src: string }) {
  const { formatMessage } = useIntl();
  const [isExpanded, setIsExpanded] = useState(false);
  // Holds the address that failed rather than a flag. When `src` changes from a broken a.png to
  // b.png, the two differ and the new image gets its own try, with no effect needed to reset
  // anything.
  const [failedSrc, setFailedSrc] = useState<string>();
  if (failedSrc === src) {
    return (
      <div className="text-xs text-text-danger italic">
        {formatMessage(imagePreviewMessages.unableToLoad)}
      </div>
    );
  }
  return (
    <button
      type="button"
      aria-expanded={isExpanded}
      className="grid max-w-full justify-items-start gap-1 rounded-md text-left"
      onClick={() => setIsExpanded(!isExpanded)}
    >
      <ForeignImage
        src={src}
        alt={formatMessage(imagePreviewMessages.altText)}
        className={classes(
          'rounded-md border object-contain',
          isExpanded ? 'max-h-96 max-w-full' : 'max-h-40 max-w-40',
        )}
        onError={() => setFailedSrc(src)}
      />
      <span className="text-xs text-text-tertiary">
        {formatMessage(
          isExpanded ? imagePreviewMessages.clickToCollapse : imagePreviewMessages.clickToExpand,
        )}
      </span>
    </button>
  );
}
