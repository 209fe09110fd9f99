import { classes } from '../../shell/classes.ts';

interface CoverPictureProps {
  /** Known for a cover that was uploaded from here. */
  address: string | undefined;
  className: string;
}

/** The cover in the form in which readers see it above an article. */
export function CoverPicture({ address, className }: CoverPictureProps) {
  if (!address) return null;
  return (
    <img
      src={address}
      alt="封面"
      className={classes('aspect-[2.35] rounded-sm border object-cover', className)}
    />
  );
}
