import { ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { textPieces } from '../../lib/textPieces.ts';
import { redactToolValue } from '../../agent/activity/toolActivity.ts';
import { classes } from '../../shell/classes.ts';
import {
  showHiddenCharacters,
  showHiddenInText,
  withoutHiddenInText,
} from '../../../shared/hiddenCharacters.ts';
import { argumentLabel, COMMAND, describeOwnArgument } from './ownArguments.ts';

const SHORT_VALUE = 40;
/** This is more than a line shows. A large file in one line would take long to lay out. */
const CLOSED_LENGTH = 400;

/** These arguments say what runs and where. */
const decisiveLabels = new Set([COMMAND, '文件', '文件夹', '取用页面', '工作目录', '网址']);
/** Arguments of other tools that say so have such names. */
const PROGRAM = /(?:code|function|expression|javascript|script|command|cmd|sql|args|argv)$/i;

/** What people read, and no program runs. A `text` may be typed into a terminal. */
const proseFields = new Set(
  (
    'content before after items instructions markdown title subtitle slides sheets cells rows ' +
    'replacements prompt message description query labels series html'
  ).split(' '),
);

interface ApprovalArgumentFieldProps {
  /** The name of the argument. */
  field: string;
  value: unknown;
  /** Whether what bears this name is masked. */
  isHidden: (field: string) => boolean;
  /** The call looks through a folder: its path names no file. */
  isFolder?: boolean;
  /** The tool is not the application's own: nobody knows what its texts do. */
  isForeign?: boolean;
}

function LongText({ text }: { text: string }) {
  const pieces = textPieces(text);
  if (pieces.length < 2) return text;
  return pieces.map((piece, index) => (
    <span
      key={index}
      className="block [contain-intrinsic-height:auto_800px] [content-visibility:auto]"
    >
      {piece}
    </span>
  ));
}

export function ApprovalArgumentField({
  field,
  value,
  isHidden,
  isFolder = false,
  isForeign = false,
}: ApprovalArgumentFieldProps) {
  const label = isFolder && field === 'path' ? '文件夹' : argumentLabel(field, isForeign);
  const isDecisive = decisiveLabels.has(label) || PROGRAM.test(field);
  // Only what is named a secret is hidden: a mask inside a text could cover what it does.
  const whole =
    isFolder && value === '.'
      ? '当前工作目录'
      : ((isForeign ? undefined : describeOwnArgument(field, value)) ??
        redactToolValue(field, value, (text) => text, isHidden));
  const isProse = proseFields.has(field);
  const [isExpanded, setIsExpanded] = useState(isForeign || !isProse);
  const text = isProse
    ? showHiddenInText(whole)
    : showHiddenCharacters(whole, typeof value === 'string' ? '↵' : '');
  const isPlain = label !== COMMAND && text.length < SHORT_VALUE && !text.includes('\n');
  const isCut = !isExpanded && text.length > CLOSED_LENGTH;
  const shown = isCut ? `${text.slice(0, CLOSED_LENGTH)}…` : text;
  const valueClass = classes(
    'min-w-0 font-mono text-xs leading-5 wrap-anywhere [text-autospace:no-autospace]',
    // A shell reads the signs in this order, also between letters that run from the right.
    isDecisive && '[unicode-bidi:bidi-override]',
  );
  return (
    <>
      <dt className="max-w-40 truncate text-text-secondary" title={label}>
        {label}：
      </dt>
      <dd dir="ltr" className="flex min-w-0">
        {/* A long text starts closed, and its signs may stand far below. */}
        {isProse && withoutHiddenInText(whole) !== whole && (
          <span className="mr-2 shrink-0 text-xs leading-5 text-text-warning">含隐藏字符</span>
        )}
        {isPlain ? (
          <span className={valueClass}>{text}</span>
        ) : (
          <button
            type="button"
            aria-expanded={isExpanded}
            aria-label={`${label}：${shown}`}
            className="flex min-w-0 flex-1 items-start gap-1.5 rounded-sm pr-1 text-left"
            onClick={() => setIsExpanded(!isExpanded)}
          >
            <span
              className={classes(
                valueClass,
                'flex-1',
                isExpanded ? 'whitespace-pre-wrap' : 'truncate',
              )}
            >
              {isExpanded ? <LongText text={text} /> : shown}
            </span>
            <ChevronDown
              aria-hidden
              className={classes(
                'mt-[3px] size-3.5 shrink-0 text-text-tertiary transition-transform duration-[120ms]',
                isExpanded && 'rotate-180',
              )}
            />
          </button>
        )}
      </dd>
    </>
  );
}
