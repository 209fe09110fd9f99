import { memo, useMemo, useState } from 'react';
import { classes } from '../../shell/classes.ts';
import './markdown.css';
import { Block } from './markdownBlocks.tsx';
import { LocalDocument, WithoutFiles } from './markdownInline.tsx';
import {
  GrowingMarkdown,
  type MarkdownSection,
  type Reading,
  withoutLinks,
} from './markdownText.ts';
import { PlainOnFailure } from './PlainOnFailure.tsx';
import { PicturesOfText } from './RemotePicture.tsx';
import { useGradual } from '../useGradual.ts';

interface SectionProps {
  section: MarkdownSection;
  reading: Reading;
  isLong: boolean;
}

const Section = memo(function Section({ section, reading, isLong }: SectionProps) {
  return (
    <div data-long={isLong || undefined}>
      {section.blocks.map(({ key, token }) => (
        <Block
          key={key}
          token={token}
          reading={token.raw.includes('[') ? reading : withoutLinks(reading)}
        />
      ))}
    </div>
  );
});

const FIRST_SECTIONS = 4;
const MORE_SECTIONS = 2;

interface MarkdownContentProps {
  content: string;
  className?: string | undefined;
  /** A file of the workspace: it loads no images and opens nothing outside. */
  localDocument?: boolean;
  /** A text of the application to read: without links, pictures, HTML, formulas and code colours. */
  plain?: boolean;
  /** More of the text is on its way. */
  growing?: boolean;
}

function Sections({ content, localDocument, plain, growing = false }: MarkdownContentProps) {
  const [markdown] = useState(() => new GrowingMarkdown(plain));
  const { sections, reading } = useMemo(
    () => markdown.read(content, growing),
    [markdown, content, growing],
  );
  const left = useGradual(sections.length, FIRST_SECTIONS, MORE_SECTIONS);
  // A chat is read from its end, a document from its beginning.
  const isDocument = localDocument || plain;
  const shown = isDocument ? sections.slice(0, sections.length - left) : sections.slice(left);
  return shown.map((section) => (
    <Section
      key={section.key}
      section={section}
      reading={reading}
      isLong={sections.length > FIRST_SECTIONS}
    />
  ));
}

/**
 * Formatted text. Nothing in it becomes markup: every element is built here. While the text grows,
 * only its last block is read and drawn again.
 */
export const MarkdownContent = memo(function MarkdownContent(props: MarkdownContentProps) {
  const { content, className, localDocument = false, plain = false } = props;
  const sections = <Sections {...props} />;
  return (
    <LocalDocument value={localDocument}>
      <div className={classes('ov-markdown', className)}>
        <PlainOnFailure text={content}>
          {plain ? (
            <WithoutFiles>{sections}</WithoutFiles>
          ) : (
            <PicturesOfText>{sections}</PicturesOfText>
          )}
        </PlainOnFailure>
      </div>
    </LocalDocument>
  );
});
