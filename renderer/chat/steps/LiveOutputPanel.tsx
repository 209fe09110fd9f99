import { GrowingOutputText, OutputSection } from './toolOutput.tsx';

/** What a running command writes, at its end. */
export function LiveOutputPanel({ output }: { output: string }) {
  return (
    <OutputSection caption="实时输出">
      <GrowingOutputText text={output} className="max-h-60" />
    </OutputSection>
  );
}
