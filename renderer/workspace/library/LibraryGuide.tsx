import { Cloud, FolderOpen, Lightbulb, type LucideIcon, Star, Upload } from 'lucide-react';
import { useState } from 'react';
import { storeIfRoom } from '../../lib/localTexts.ts';
import { useStore } from '../../lib/store.ts';
import { kindIcons } from '../../shell/kindIcons.ts';
import { Button } from '../../shell/ui/Button.tsx';
import type { Library } from './library.ts';
import { chooseLocalFolder } from './libraryActions.ts';
import { isBusy } from './libraryState.ts';

interface CardProps {
  icon: LucideIcon;
  title: string;
  text: string;
  disabled?: boolean;
  onClick: () => void;
}

const Card = ({ icon: Icon, title, text, ...rest }: CardProps) => (
  <button
    type="button"
    className="flex items-start gap-3 rounded-[10px] border p-3 text-left text-sm hover:bg-background-secondary disabled:opacity-50"
    {...rest}
  >
    <Icon aria-hidden strokeWidth={1.5} className="size-5 shrink-0 text-text-secondary" />
    <span className="min-w-0">
      <b className="block">{title}</b>
      <span className="block text-xs text-pretty text-text-secondary">{text}</span>
    </span>
  </button>
);

const wideCards = 'grid grid-cols-[repeat(auto-fit,minmax(220px,1fr))] gap-2';
const cards = 'grid grid-cols-[repeat(auto-fit,minmax(164px,1fr))] gap-2';

interface LibraryGuideProps {
  library: Library;
  /** Opens the file picker. */
  upload: () => void;
}

/** Says what the library is for, until the user has read it. */
export function LibraryGuide({ library, upload }: LibraryGuideProps) {
  const busy = useStore(library.state, isBusy);
  const storageKey = `orvane.library.guide.${library.account}`;
  const [isOpen, setOpen] = useState(() => localStorage.getItem(storageKey) !== 'closed');
  if (!isOpen) return null;
  function dismiss() {
    setOpen(false);
    storeIfRoom(storageKey, 'closed');
  }
  return (
    <section aria-label="了解资料库" className="mt-6 grid gap-2">
      <header className="flex items-center justify-between">
        <h2 className="text-sm font-semibold">了解资料库</h2>
        <Button size="xs" variant="ghost" onClick={dismiss}>
          我知道了
        </Button>
      </header>
      <div className={wideCards}>
        <Card
          icon={FolderOpen}
          title="打开本地产物"
          text="选择电脑上的项目文件夹，直接预览文档。仅在你主动上传时保存到云端。"
          disabled={busy}
          onClick={() => void chooseLocalFolder(library)}
        />
        <Card
          icon={Upload}
          title="把资料带到另一台电脑"
          text="上传至我的资料，使用同一账号登录后即可查看和下载。"
          disabled={busy}
          onClick={upload}
        />
      </div>
      <h2 className="mt-3 text-sm font-semibold">资料库用法</h2>
      <div className={cards}>
        <Card
          icon={Lightbulb}
          title="记录灵感"
          text="新建一份 Markdown 云笔记"
          disabled={busy}
          onClick={() => library.show({ kind: 'create', documentKind: 'md' })}
        />
        <Card
          icon={Star}
          title="收藏常用资料"
          text="在本机快速找到星标文件"
          onClick={() => library.showRecent('我的收藏')}
        />
        <Card
          icon={kindIcons.knowledge}
          title="团队知识共享"
          text="打开企业知识库管理团队资料"
          onClick={() => library.openEnterprise()}
        />
        <Card
          icon={Cloud}
          title="查看云资料"
          text="预览、下载和管理原文件"
          onClick={() => library.goTo('我的资料')}
        />
      </div>
    </section>
  );
}
