/*
 * Shows an account's picture in a circle, or a general user icon when there is no usable one.
 */
import { User } from 'lucide-react';
import { classes } from '../../shell/classes.ts';

/**
 * Anchored at both ends, so a web address, another image type or an empty string fails it and the
 * icon is drawn; nothing is fetched from elsewhere.
 */
const jpegDataUrl = /^data:image\/jpeg;base64,[A-Za-z0-9+/]+=*$/;

interface AccountAvatarProps {
  avatar: string | undefined;
  large?: boolean;
}

export function AccountAvatar({ avatar = '', large = false }: AccountAvatarProps) {
  return (
    <span
      aria-hidden
      className={classes(
        'grid shrink-0 place-items-center overflow-hidden rounded-full bg-background-inverse',
        large ? 'size-10' : 'size-8',
      )}
    >
      {jpegDataUrl.test(avatar) ? (
        <img src={avatar} alt="" className="size-full object-cover" />
      ) : (
        <User className={classes('text-text-inverse', large ? 'size-5' : 'size-4')} />
      )}
    </span>
  );
}
