import type { ComponentType } from 'react';
import type { WorkbenchRequester } from '../../shell/workbenchRequest.ts';
import type { KnowledgeDestination } from './knowledgeScreen.ts';

interface WeComReaderProps {
  /** Asks the workbench area `publishing`. */
  request: WorkbenchRequester;
  /** Without one nothing can be saved. */
  destination: KnowledgeDestination | undefined;
}

/** Shows the documents in WeCom. It is still to be built; until then no way leads to it. */
export const WeComDocumentsReader: ComponentType<WeComReaderProps> | undefined = undefined;
