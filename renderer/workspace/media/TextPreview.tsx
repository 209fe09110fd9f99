/*
 * Shows the beginning of a file as text or as a hexadecimal dump, with a label that tells which,
 * and notes while it is read or when reading fails.
 */
import { useLoaded } from '../../lib/useLoaded.ts';
import { TabNote } from '../tabs/TabNote.tsx';
import { readTextSample } from './textSample.ts';

export function TextPreview({ file }: { file: File }) {
  const { value, hasFailed } = useLoaded(file, readTextSample);
  if (hasFailed) return <TabNote isAlert>无法读取该文件</TabNote>;
  // An empty file does not get stuck here, since its sample is still an object with a label.
  if (!value) return <TabNote>正在读取…</TabNote>;
  return (
    <div className="mx-3 mt-px mb-3 flex min-h-0 flex-1 flex-col rounded-[8px] bg-background-primary text-xs ring-1 ring-border-primary">
      <p className="border-b px-3 py-1.5 text-text-tertiary">{value.label}</p>
      <pre className="min-h-0 flex-1 overflow-auto p-3 font-mono leading-5 [text-autospace:no-autospace]">
        {value.text}
      </pre>
    </div>
  );
}
