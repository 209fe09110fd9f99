/*
 * Runs in the worker thread: each question is highlighted into a tree, flattened into runs of
 * length and class, and answered with one text per chunk of code. Each message gets one answer, in
 * order, since the asking side matches answers by turn.
 */
import { all, createLowlight } from 'lowlight';
import type { ColourQuestion } from './codeColours.ts';
import { type CodeRun, writeRuns } from './codeRuns.ts';

const lowlight = createLowlight(all);
type Node = ReturnType<typeof lowlight.highlight>['children'][number];

/** The text of the tree from left to right, each piece with the class of the element around it. */
function collectRuns(nodes: readonly Node[], className: string, runs: CodeRun[]): CodeRun[] {
  for (const node of nodes) {
    if (node.type === 'text') runs.push({ length: node.value.length, className });
    if (node.type !== 'element') continue;
    // An element without a class list passes on the class around it; otherwise its own replaces
    // that.
    const own = node.properties['className'];
    collectRuns(node.children, Array.isArray(own) ? own.join(' ') : className, runs);
  }
  return runs;
}

function colour({ language, code }: ColourQuestion): string[] {
  if (!lowlight.registered(language)) return [];
  return writeRuns(code, collectRuns(lowlight.highlight(language, code).children, '', []));
}

addEventListener('message', ({ data }: MessageEvent<ColourQuestion>) => postMessage(colour(data)));
