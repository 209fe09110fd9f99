/*
 * Decides which library is on screen for the current account: a loading note, a prompt to sign in,
 * or the page for one place. A place joins the account, its payer and a chosen team, and its key
 * gives each such combination a page of its own. Account refreshes flow in through the store,
 * while the page changes its team through selectTeam.
 */
import { CircleUser } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useLocation } from 'react-router';
import { ownerIdOf, serviceUnreachableMessage } from '../../../shared/account.ts';
import { z } from '../../agent/records/zod.ts';
import { accountState, refreshAccount } from '../../account/panel/accountState.ts';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { EmptyState } from '../../shell/ui/EmptyState.tsx';
import { useLibraryHasEdits } from '../../shell/navigation/unsavedEdits.ts';
import type { KnowledgeSelection } from '../../team/enterprise/knowledgeScreen.ts';
import { LibraryNote } from './LibraryNote.tsx';
import { LibraryPage } from './LibraryPage.tsx';
import type { LibrarySection, LibraryTeamSpace } from './libraryState.ts';

interface Place {
  /**
   * Compared with the current profile on each render; another account gives up the place even if
   * there are edits.
   */
  readonly account: string;
  /** What pays: the team of that id, or null for the account itself. */
  readonly payer: string | null;
  readonly team?: LibraryTeamSpace | undefined;
  readonly initialPage: LibrarySection;
  /** Where another screen has sent the user. */
  readonly enterprise?: KnowledgeSelection | undefined;
}

/**
 * Navigation state can hold anything, so it is parsed. A null or differently shaped state gives no
 * selection instead of an error.
 */
const linkState = z.object({ administrationOf: z.string() });

function enterpriseIn(state: unknown): KnowledgeSelection | undefined {
  const team = linkState.safeParse(state).data?.administrationOf;
  return team === undefined ? undefined : { team, project: '', view: 'admin' };
}

/** The library of the signed-in account. A profile that cannot be read again changes nothing. */
export function LibraryRoute() {
  const { profile, expired, isUnreachable } = useStore(accountState);
  const { state: navigationState } = useLocation();
  const [place, setPlace] = useState<Place>();
  const hasEdits = useLibraryHasEdits();
  useEffect(() => {
    // Reads the store directly and asks only if no profile has been read yet; null already is an
    // answer.
    if (accountState.get().profile === undefined) void refreshAccount();
  }, []);
  // Here undefined means not read yet, whereas null falls through to the prompt below.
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
        title={isUnreachable ? serviceUnreachableMessage : '请登录 Orvane 后打开资料库。'}
        className="h-full content-center"
        actions={
          <Button size="sm" variant="outline" onClick={() => void refreshAccount()}>
            重新加载
          </Button>
        }
      />
    );
  }
  const account = ownerIdOf(profile);
  // Null and undefined are both turned into null, so that the comparison with place.payer is
  // exact.
  const payer = profile.billing?.teamId ?? null;
  // When something else pays, the library begins anew; but first comes what is being typed in it.
  const stays = place?.account === account && (place.payer === payer || hasEdits);
  // Used for the first place only. Later places ignore the navigation state, or a change of payer
  // would lead back to the administration.
  const enterprise = place ? undefined : enterpriseIn(navigationState);
  const shown = stays ? place : { account, payer, initialPage: '最近' as const, enterprise };
  // Setting state while rendering is allowed for a component's own state. It ends after one round,
  // because the new place matches account and payer. With edits, a move from payer null to t1
  // keeps null until hasEdits turns false, and only then is the place replaced, without its team.
  if (!stays) setPlace(shown);
  return (
    <LibraryPage
      key={JSON.stringify([account, shown.payer, shown.team?.id])}
      profile={profile}
      team={shown.team}
      initialPage={shown.initialPage}
      enterprise={shown.enterprise}
      selectTeam={(team, initialPage = '最近') =>
        setPlace({ account, payer: shown.payer, team, initialPage })
      }
    />
  );
}
