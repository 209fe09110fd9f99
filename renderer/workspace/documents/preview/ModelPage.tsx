import type { PreviewBlock, PreviewPage } from '../../../../shared/office/preview/previewModel.ts';
import { textPieces } from '../../../lib/textPieces.ts';
import { DocumentPage } from '../../tabs/DocumentPage.tsx';
import { LongList } from '../LongList.tsx';
import { PreviewTable } from './PreviewTable.tsx';

/** Only the pieces on the screen are laid out; all can be searched and copied. */
function PlainText({ text }: { text: string }) {
  return textPieces(text).map((piece, index) => (
    <pre
      key={index}
      className="font-mono text-sm leading-[22px] whitespace-pre-wrap [contain-intrinsic-height:auto_1600px] [content-visibility:auto]"
    >
      {piece}
    </pre>
  ));
}

function Block({ block }: { block: PreviewBlock }) {
  if (block.kind === 'table') return <PreviewTable rows={block.rows} />;
  if (block.kind === 'image') {
    return (
      <img src={block.src} alt={block.alt} draggable={false} loading="lazy" className="my-4" />
    );
  }
  return block.kind === 'heading' ? (
    <h3 className="mt-5 mb-1 text-[16px] whitespace-pre-wrap first:mt-0">{block.text}</h3>
  ) : (
    <p className="mb-2.5 whitespace-pre-wrap">{block.text}</p>
  );
}

export function ModelPage({ page, isPlainText }: { page: PreviewPage; isPlainText: boolean }) {
  const { name, blocks } = page;
  const [first] = blocks;
  // A sheet widens its page: a scroll bar under its last row would be out of reach.
  const isSheet = blocks.length === 1 && first?.kind === 'table';
  return (
    <DocumentPage className={isSheet ? 'w-min min-w-full' : 'leading-[26px]'}>
      <h2 className="mb-2 text-xs font-normal text-text-tertiary">{name}</h2>
      {!first && <p className="text-text-secondary">此处没有可提取的内容。</p>}
      {isPlainText && first?.kind === 'paragraph' ? (
        <PlainText text={first.text} />
      ) : (
        <>
          <LongList
            items={blocks}
            batchSize={40}
            itemHeight={62}
            draw={(block, index) => <Block key={index} block={block} />}
          />
          <footer className="mt-6 text-xs text-pretty text-text-tertiary">
            预览展示可提取的内容。排版、图表和部分对象请在原应用查看。
          </footer>
        </>
      )}
    </DocumentPage>
  );
}
