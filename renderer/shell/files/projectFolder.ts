import { useEffect, useState } from 'react';
import type { ProjectFileListing } from '../../../shared/files.ts';
import { desktopBridge } from '../../agent/bridge.ts';

interface ProjectFolder {
  /** Undefined for the folder that the window was opened with; empty for none. */
  readonly root: string | undefined;
  /** The folders from the root on. */
  readonly parts: readonly string[];
  readonly search: string;
  /** A new one has the folder read again; what was listed stays meanwhile. */
  readonly revision: unknown;
  /** How long a search waits for the next letter. */
  readonly typingPauseMs: number;
}

interface Answer {
  /** Undefined while it is asked for; null for a folder that the window may not use. */
  readonly listing?: ProjectFileListing | null;
  readonly hasFailed?: true;
}

/** What a folder of the project holds. */
export function useProjectFolder({
  root,
  parts,
  search,
  revision,
  typingPauseMs,
}: ProjectFolder): Answer {
  const question = JSON.stringify([root ?? null, parts, search]);
  const [last, setLast] = useState<{ question: string; answer: Answer }>();
  useEffect(() => {
    if (root === '') return;
    let isWanted = true;
    async function list() {
      const [from, below, name] = JSON.parse(question) as [string | null, string[], string];
      const answer = await desktopBridge.composerList(from ?? undefined, below, name).then(
        (listing): Answer => ({ listing }),
        (): Answer => ({ hasFailed: true }),
      );
      if (isWanted) setLast({ question, answer });
    }
    const timer = setTimeout(() => void list(), search ? typingPauseMs : 0);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [root, question, search, revision, typingPauseMs]);
  return last?.question === question ? last.answer : {};
}
