/*
 * Draws a JSON value as a tree that folds. JsonTreeNode and JsonChildren call each other, a level
 * at a time, and hand down the depth and the path; a value that is neither array nor object ends
 * at JsonValue. Every node keeps its own open state, and its children are in the page only while
 * it is open. A text over the preview limit becomes a button that gives the whole text and its
 * path to `onOpenText`.
 */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { isLongJsonText, isPlainObject, jsonChildPath, jsonStringPreview } from './jsonTree.ts';
import { useGradual } from '../useGradual.ts';

const OPEN_DEPTH = 3;
const FIRST_CHILDREN = 50;
const MORE_CHILDREN = 100;

export interface JsonText {
  readonly path: string;
  readonly value: string;
}

interface JsonViewerProps {
  value: unknown;
  /** Shows a long text whole. */
  onOpenText: (text: JsonText) => void;
}

export function JsonViewer({ value, onOpenText }: JsonViewerProps) {
  return (
    <div dir="ltr" className="font-mono text-xs leading-5 [text-autospace:no-autospace]">
      <JsonTreeNode value={value} depth={0} path="root" onOpenText={onOpenText} />
    </div>
  );
}

const valueColours: Readonly<Record<string, string>> = {
  string: 'text-text-success',
  number: 'text-text-warning',
  boolean: 'text-text-info',
};

function JsonValue({ value, path, onOpenText }: JsonViewerProps & { path: string }) {
  // `typeof null` is 'object', which has no entry in the table, so null takes the fallback colour.
  const colour = valueColours[typeof value] ?? 'text-text-tertiary';
  if (typeof value !== 'string') return <span className={colour}>{String(value)}</span>;
  if (!isLongJsonText(value)) return <span className={colour}>{jsonStringPreview(value)}</span>;
  return (
    <button
      type="button"
      title={path}
      className={`${colour} rounded-sm text-left underline decoration-dotted underline-offset-3 hover:decoration-solid`}
      onClick={() => onOpenText({ path, value })}
    >
      {jsonStringPreview(value)}
    </button>
  );
}

interface JsonTreeNodeProps extends JsonViewerProps {
  /** The key or index; the root has none. */
  label?: string;
  depth: number;
  path: string;
  isArrayItem?: boolean;
}

/**
 * One object key gives '1 key', three array entries give '3 items'.
 */
function countText(count: number, isArray: boolean): string {
  const noun = isArray ? 'item' : 'key';
  return `${count} ${noun}${count === 1 ? '' : 's'}`;
}

function JsonTreeNode({
  label,
  value,
  depth,
  path,
  isArrayItem = false,
  onOpenText,
}: JsonTreeNodeProps) {
  // Depth counts only for the first state: levels 0, 1 and 2 start open, level 3 starts closed.
  // After that the click decides.
  const [isOpen, setIsOpen] = useState(depth < OPEN_DEPTH);
  // The test is against undefined, so an empty key still shows as `"":`. An index stands bare, a
  // key in quotes.
  const name = label !== undefined && (
    <span className="text-text-secondary">{isArrayItem ? label : JSON.stringify(label)}: </span>
  );
  const isArray = Array.isArray(value);
  if (!isArray && !isPlainObject(value)) {
    return (
      <div className="pl-4">
        {name}
        <JsonValue value={value} path={path} onOpenText={onOpenText} />
      </div>
    );
  }
  // Arrays come out in the same shape as objects, with the index as a string: ['x'] gives [['0',
  // 'x']]. One path below serves both.
  const entries: [string, unknown][] = Object.entries(value);
  const [opening, closing] = isArray ? ['[', ']'] : ['{', '}'];
  if (entries.length === 0) {
    return (
      <div className="pl-4">
        {name}
        {opening}
        {closing}
      </div>
    );
  }
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex items-center rounded-sm text-left hover:bg-background-secondary"
        onClick={() => setIsOpen(!isOpen)}
      >
        <Chevron aria-hidden className="mr-1 size-3 shrink-0 text-text-tertiary" />
        <span>
          {name}
          {opening}
          {!isOpen && (
            <>
              <span className="px-1 text-text-tertiary">{countText(entries.length, isArray)}</span>
              {closing}
            </>
          )}
        </span>
      </button>
      {isOpen && (
        <>
          <JsonChildren
            entries={entries}
            depth={depth + 1}
            path={path}
            isArrayItem={isArray}
            onOpenText={onOpenText}
          />
          <div className="pl-4">{closing}</div>
        </>
      )}
    </div>
  );
}

/**
 * Label and value are left out because they are set anew for each child. `depth` is already that
 * of the children.
 */
interface JsonChildrenProps extends Omit<JsonTreeNodeProps, 'label' | 'value'> {
  entries: readonly (readonly [string, unknown])[];
  isArrayItem: boolean;
}

/** A session holds thousands of messages: the first are there at once, the others follow. */
function JsonChildren({ entries, path, isArrayItem, ...rest }: JsonChildrenProps) {
  // The number of entries still held back. If 70 of 120 are left, the slice ends at 50.
  const left = useGradual(entries.length, FIRST_CHILDREN, MORE_CHILDREN);
  return (
    <div className="ml-1.5 border-l pl-2.5">
      {entries.slice(0, entries.length - left).map(([key, child]) => (
        <JsonTreeNode
          key={key}
          label={key}
          value={child}
          path={jsonChildPath(path, key, isArrayItem)}
          isArrayItem={isArrayItem}
          {...rest}
        />
      ))}
    </div>
  );
}
