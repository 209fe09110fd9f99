import { type ComponentProps, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';

/** To decode so many holds up the window for a second or two. */
const MOST_PIXELS = 64_000_000;

interface ForeignImageProps extends Omit<ComponentProps<'img'>, 'onError'> {
  onError?: () => void;
  /** A picture that the user has opened may have more. */
  mostPixels?: number;
}

/**
 * A picture that nobody has checked: a few kilobytes can unpack to gigabytes. A browser decodes what
 * it draws, so nothing is drawn before the size is known. One that is too large counts as broken.
 */
export function ForeignImage({
  src,
  mostPixels = MOST_PIXELS,
  onError,
  style,
  ...props
}: ForeignImageProps) {
  const image = useRef<HTMLImageElement>(null);
  const [checked, setChecked] = useState<{ src: string | undefined; fits: boolean }>();
  const isChecked = src === undefined || checked?.src === src;
  const isTooLarge = isChecked && checked?.fits === false;

  function check({ naturalWidth, naturalHeight }: HTMLImageElement): void {
    const fits = naturalWidth * naturalHeight <= mostPixels;
    setChecked({ src, fits });
    if (!fits) onError?.();
  }

  // A picture that was shown before is there at once, and must not flicker.
  const checkKnown = useEffectEvent(() => {
    if (image.current?.complete && image.current.naturalWidth > 0) check(image.current);
  });
  useLayoutEffect(() => checkKnown(), [src]);

  return (
    // oxlint-disable-next-line jsx-a11y/alt-text -- it is among the properties
    <img
      {...props}
      ref={image}
      src={isTooLarge ? undefined : src}
      style={isChecked ? style : { display: 'none' }}
      onLoad={(event) => check(event.currentTarget)}
      onError={() => {
        setChecked({ src, fits: true });
        onError?.();
      }}
    />
  );
}
