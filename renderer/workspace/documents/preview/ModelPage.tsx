import type { PreviewBlock, PreviewPage } from '../../../../shared/office/preview/previewModel.ts';
import { textPieces } from '../../../lib/textPieces.ts';
import { DocumentPage } from '../../tabs/DocumentPage.tsx';
import { classes } from '../../../shell/classes.ts';
import { LongList } from '../LongList.tsx';
import { headingClass, LIST_STEP, listIndent } from '../paragraphStyle.ts';
import { MarkedText } from './MarkedText.tsx';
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

const headingTags = ['h3', 'h3', 'h4', 'h5'] as const;

function TextBlock({ block }: { block: Extract<PreviewBlock, { kind: 'heading' | 'paragraph' }> }) {
  const { kind, text, label, heading = 1, side, isIndented } = block;
  if (kind === 'heading') {
    const Heading = headingTags[heading] ?? 'h6';
    return (
      <Heading
        className={classes(headingClass(heading), 'mt-5 mb-1.5 whitespace-pre-wrap first:mt-0')}
        style={{ textAlign: side }}
      >
        {label && <span className="me-2">{label}</span>}
        <MarkedText text={text} />
      </Heading>
    );
  }
  return (
    <p
      data-item={label ? '' : undefined}
      // The entries of a list stand closer together than it does to the text after it.
      className={classes('mb-2.5 whitespace-pre-wrap', label && 'has-[+[data-item]]:mb-1')}
      style={{
        paddingInlineStart: listIndent(block) || undefined,
        textAlign: side,
        // A label hangs before its text, and would be moved within its own box.
        textIndent: isIndented && !label ? '2em' : undefined,
      }}
    >
      {label && (
        <span
          className="inline-block pe-1.5 text-text-secondary"
          style={{ marginInlineStart: -LIST_STEP, minWidth: LIST_STEP }}
        >
          {label}
        </span>
      )}
      <MarkedText text={text} />
    </p>
  );
}

function Block({ block }: { block: PreviewBlock }) {
  if (block.kind === 'table') return <PreviewTable rows={block.rows} />;
  if (block.kind === 'image') {
    return (
      <img src={block.src} alt={block.alt} draggable={false} loading="lazy" className="my-4" />
    );
  }
  if (block.kind === 'note') {
    return (
      <p className="mb-1.5 text-sm whitespace-pre-wrap text-text-secondary">
        <MarkedText text={block.text} />
      </p>
    );
  }
  return <TextBlock block={block} />;
}

export function ModelPage({ page, isPlainText }: { page: PreviewPage; isPlainText: boolean }) {
  const { name, blocks } = page;
  const [first] = blocks;
  // A sheet widens its page: a scroll bar under its last row would be out of reach.
  const isSheet =
    first?.kind === 'table' && blocks.every((block) => block === first || block.kind === 'note');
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
