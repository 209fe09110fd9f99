/*
 * Draws the round picture of an account, or a person icon when secureUrl yields no address. The
 * picture is requested without a referrer, and its empty alt marks it as decoration.
 */
import { UserRound } from 'lucide-react';
import { secureUrl } from '../matrixRecords.ts';

export function AccountPicture({ avatarUrl }: { avatarUrl?: string | undefined }) {
  const address = secureUrl(avatarUrl);
  return (
    <span className="grid size-8 shrink-0 place-items-center overflow-hidden rounded-full bg-background-tertiary text-text-secondary">
      {address ? (
        <img src={address} alt="" referrerPolicy="no-referrer" className="size-full object-cover" />
      ) : (
        <UserRound aria-hidden className="size-4" strokeWidth={1.75} />
      )}
    </span>
  );
}
