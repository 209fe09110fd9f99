import { useState } from 'react';
import { DialogFrame } from '../../shell/ui/DialogFrame.tsx';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../shell/ui/Tabs.tsx';
import { KnowledgeSearch } from './KnowledgeSearch.tsx';
import { MyCloudFilesPicker } from './MyCloudFilesPicker.tsx';

interface KnowledgeLibraryDialogProps {
  onClose: () => void;
  /** Gets a text for the draft; without it one can only read. */
  onInsert?: (text: string) => void;
  /** Gets files for the next message. */
  onFiles?: (files: File[]) => void;
  /** A digital employee reads the files itself. */
  employee?: boolean;
}

type Source = 'mine' | 'common';

/** The user's cloud files and the public knowledge base, to quote from or to look something up. */
export function KnowledgeLibraryDialog({
  onClose,
  onInsert,
  onFiles,
  employee = false,
}: KnowledgeLibraryDialogProps) {
  const [source, setSource] = useState<Source>(onFiles ? 'mine' : 'common');
  const quote = (text: string) => {
    onInsert?.(text);
    onClose();
  };
  return (
    <DialogFrame
      title={onInsert ? '资料库' : '知识中心'}
      description={
        source === 'mine'
          ? '选择要引用的文件，内容会加入当前草稿。'
          : '搜索 Orvane 公共知识库，查看相关片段和引用来源。'
      }
      className="h-[min(34rem,calc(100vh-2rem))] overflow-hidden sm:max-w-[600px]"
      onClose={onClose}
    >
      <Tabs
        value={source}
        onValueChange={(value: Source) => setSource(value)}
        className="flex min-h-0 flex-1 flex-col gap-3"
      >
        {onFiles && (
          <TabsList className="w-fit">
            <TabsTrigger value="mine">我的云资料</TabsTrigger>
            <TabsTrigger value="common">公共知识库</TabsTrigger>
          </TabsList>
        )}
        <TabsContent value="mine" className="flex min-h-0 flex-1 flex-col gap-3 outline-none">
          {onFiles && onInsert && (
            <MyCloudFilesPicker onInsert={quote} onFiles={onFiles} employee={employee} />
          )}
        </TabsContent>
        <TabsContent value="common" className="flex min-h-0 flex-1 flex-col gap-3 outline-none">
          <KnowledgeSearch onQuote={onInsert && quote} />
        </TabsContent>
      </Tabs>
    </DialogFrame>
  );
}
