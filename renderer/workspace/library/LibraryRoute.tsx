import { CircleUser } from 'lucide-react';
import { useEffect, useState } from 'react';
import { ownerIdOf } from '../../../shared/account.ts';
import { accountState, refreshAccount } from '../../account/panel/accountState.ts';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { LibraryNote } from './LibraryNote.tsx';
import { LibraryPage } from './LibraryPage.tsx';
import type { LibrarySection, LibraryTeamSpace } from './libraryState.ts';

interface Place {
  /** The account and the space that pays, for which it was chosen. */
  readonly identity: string;
  readonly team?: LibraryTeamSpace | undefined;
  readonly initialPage: LibrarySection;
}

/** The library of the signed-in account. A profile that cannot be read again changes nothing. */
export function LibraryRoute() {
  const { profile, expired } = useStore(accountState);
  const [place, setPlace] = useState<Place>();
  useEffect(() => {
    if (accountState.get().profile === undefined) void refreshAccount();
  }, []);
  if (profile === undefined && !expired) {
    return (
      <div className="grid h-full content-center">
        <LibraryNote>正在打开资料库…</LibraryNote>
      </div>
    );
  }
  if (!profile) {
    return (
      <EmptyState
        icon={CircleUser}
        title="请登录 Orvane 后打开资料库。"
        className="h-full content-center"
        actions={
          <Button size="sm" variant="outline" onClick={() => void refreshAccount()}>
            重新加载
          </Button>
        }
      />
    );
  }
  const identity = JSON.stringify([ownerIdOf(profile), profile.billing?.teamId ?? null]);
  const { team, initialPage } =
    place?.identity === identity ? place : { team: undefined, initialPage: '最近' as const };
  return (
    <LibraryPage
      key={JSON.stringify([identity, team?.id])}
      profile={profile}
      team={team}
      initialPage={initialPage}
      selectTeam={(chosen, section = '最近') =>
        setPlace({ identity, team: chosen, initialPage: section })
      }
    />
  );
}
