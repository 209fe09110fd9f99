/*
 * Shows the administration of the current enterprise: points, members and history. The state is
 * read once at the top and handed down, and the parts that change something also get the screen.
 * The points panel and the member list are keyed by the enterprise's id, so choosing another one
 * mounts them afresh and no input of the former stays behind.
 */
import type { ReactNode } from 'react';
import type { EnterpriseTeam } from '../../../../shared/enterprise.ts';
import { Disclosure } from '../../../shell/ui/Disclosure.tsx';
import { useStore } from '../../../lib/store.ts';
import { describeHistoryEntry } from '../enterpriseTexts.ts';
import { currentTeam, type KnowledgeScreen } from '../knowledgeScreen.ts';
import { Members } from './Members.tsx';
import { PointsBillingPanel } from './PointsBillingPanel.tsx';

/** The points, the people and the history of the current enterprise. */
export function AdminView({ screen }: { screen: KnowledgeScreen }) {
  const state = useStore(screen.state);
  const team = currentTeam(state);
  // The points panel needs a listing with `billing` or an enterprise with a wallet, so it can
  // appear even when there is no current enterprise.
  const { listing } = state;
  return (
    <div className="@container flex flex-col gap-3">
      {listing && (listing.billing || team?.wallet) && (
        <PointsBillingPanel
          key={`points ${team?.id}`}
          screen={screen}
          listing={listing}
          team={team}
        />
      )}
      {team && (
        <>
          <Panel summary={`成员与权限 ${team.members.length} 人`} isOpen>
            <Members key={team.id} screen={screen} team={team} />
          </Panel>
          <Panel summary="操作记录">
            <History team={team} />
          </Panel>
        </>
      )}
    </div>
  );
}

interface PanelProps {
  summary: string;
  /**
   * Handed on as `defaultOpen`: the members start open, the history closed.
   */
  isOpen?: boolean;
  children: ReactNode;
}

function Panel({ summary, isOpen = false, children }: PanelProps) {
  return (
    <section aria-label={summary} className="rounded-lg border px-4 py-2">
      <Disclosure
        summary={summary}
        defaultOpen={isOpen}
        className="text-md font-semibold text-text-primary"
      >
        {children}
      </Disclosure>
    </section>
  );
}

function History({ team }: { team: EnterpriseTeam }) {
  if (team.history.length === 0) {
    return <p className="py-2 text-text-secondary">暂无操作记录。</p>;
  }
  return (
    <ul className="py-1">
      {team.history.map((entry, index) => {
        const { actor, action, time } = describeHistoryEntry(entry);
        // The position serves as key. That is enough here, as a row holds no state that could end
        // up at another entry.
        return (
          <li key={index} className="flex flex-wrap gap-x-3 border-t py-1.5">
            <span className="min-w-0 flex-1 truncate">{actor}</span>
            <span className="text-text-secondary">{action}</span>
            <span className="text-text-tertiary tabular-nums">{time}</span>
          </li>
        );
      })}
    </ul>
  );
}
