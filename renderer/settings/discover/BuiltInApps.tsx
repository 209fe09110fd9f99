/*
 * Shows cards for the matrix screen and the account panel, each only while the query is found in
 * its title or keywords. The matrix card opens its screen through the router. The account card is
 * handed the chat the user came from, as read by `useChoicePlace`.
 */
import { useNavigate } from 'react-router';
import { AppMark } from '../../composer/home/AppMark.tsx';
import { prefetchScreen } from '../../shell/navigation/prefetch.ts';
import { AccountPanelCard, accountPanelTitle } from './AccountPanelCard.tsx';
import { useChoicePlace } from './choicePlace.ts';
import { AppCard, DiscoverGrid, OpenAppButton } from './DiscoverGrid.tsx';

const matrix = {
  title: '矩阵运营',
  keywords: 'TikTok 账号管理 图文 视频 商品 定时发布',
  description: '管理 TikTok 账号与商品，审核发布排期，追踪带货表现。',
};

const accountKeywords = '账号管理 运营面板 微信公众号 企业微信 TikTok 飞书 腾讯文档 WPS';

/** The apps that come with the program. `query` is in lower case. */
export function BuiltInApps({ query }: { query: string }) {
  const { sourceSession } = useChoicePlace();
  const navigate = useNavigate();
  // Only the texts are lowered here, so a capital letter in `query` would match nothing. "tiktok"
  // finds both cards, as both keyword lists hold it; an empty query finds both too.
  const isFound = (...texts: string[]) => texts.join(' ').toLowerCase().includes(query);
  const hasMatrix = isFound(matrix.title, matrix.keywords);
  const hasAccounts = isFound(accountPanelTitle, accountKeywords);
  if (!hasMatrix && !hasAccounts) return null;
  return (
    <DiscoverGrid>
      {hasMatrix && (
        <AppCard
          mark={<AppMark id="matrix" />}
          title={matrix.title}
          description={matrix.description}
          action={
            <OpenAppButton
              title={matrix.title}
              {...prefetchScreen('/matrix')}
              onClick={() => void navigate('/matrix')}
            />
          }
        />
      )}
      {hasAccounts && <AccountPanelCard sourceSession={sourceSession} />}
    </DiscoverGrid>
  );
}
