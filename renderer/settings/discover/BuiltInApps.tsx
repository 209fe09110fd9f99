import { ArrowRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { useNavigate } from 'react-router';
import { AppMark } from '../../composer/home/AppMark.tsx';
import { prefetchScreen } from '../../shell/navigation/prefetch.ts';
import { AccountPanelCard, accountPanelTitle } from './AccountPanelCard.tsx';
import { useChoicePlace } from './choicePlace.ts';
import { DiscoverGrid } from './DiscoverGrid.tsx';

const matrix = {
  title: '矩阵运营',
  keywords: 'TikTok 账号管理 图文 视频 商品 定时发布',
  description: '管理 TikTok 账号与商品，审核发布排期，追踪带货表现。',
};

const accountKeywords = '账号管理 运营面板 微信公众号 企业微信 TikTok 飞书 腾讯文档 WPS';

/** The apps that come with the program. `query` is in lower case. */
export function BuiltInApps({ query }: { query: string }) {
  const { sourceSession } = useChoicePlace();
  const isFound = (...texts: string[]) => texts.join(' ').toLowerCase().includes(query);
  const hasMatrix = isFound(matrix.title, matrix.keywords);
  const hasAccounts = isFound(accountPanelTitle, accountKeywords);
  if (!hasMatrix && !hasAccounts) return null;
  return (
    <DiscoverGrid>
      {hasMatrix && (
        <BuiltInApp
          mark={<AppMark id="matrix" />}
          title={matrix.title}
          description={matrix.description}
          path="/matrix"
        />
      )}
      {hasAccounts && <AccountPanelCard sourceSession={sourceSession} />}
    </DiscoverGrid>
  );
}

interface BuiltInAppProps {
  mark: ReactNode;
  title: string;
  description: string;
  /** The route that shows it. */
  path: string;
}

function BuiltInApp({ mark, title, description, path }: BuiltInAppProps) {
  const navigate = useNavigate();
  return (
    <li>
      <button
        type="button"
        aria-label={`打开${title}`}
        className="flex h-full w-full items-start gap-3 rounded-lg border px-4 py-3.5 text-left text-sm transition-colors duration-[120ms] hover:bg-background-secondary"
        {...prefetchScreen(path)}
        onClick={() => void navigate(path)}
      >
        {mark}
        <span className="grid min-w-0 flex-1 gap-0.5">
          <span className="text-md font-semibold">{title}</span>
          <span className="text-pretty text-text-secondary">{description}</span>
        </span>
        <ArrowRight
          aria-hidden
          className="size-4 shrink-0 self-center text-text-secondary"
          strokeWidth={1.75}
        />
      </button>
    </li>
  );
}
