/*
 * Fits the common task screen to one fixed app: its own tools, its own place for drafts and files,
 * and a mark on each session it creates.
 */
import { useNavigate } from 'react-router';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import { markMatrixSession } from '../../channels/matrix/matrixSessions.ts';
import { CHANNELS } from '../tools/extensionList.ts';
import { channelsExtensionConfigs, matrixOperationsApp } from './matrixOperationsApp.ts';
import { type NewTaskHomeProps, TaskHome } from './NewTaskHome.tsx';

const chooseTools = (extensions: readonly ConfiguredExtension[]) => ({
  extensions: channelsExtensionConfigs(extensions),
  extensionDraft: { selectedNames: new Set([CHANNELS]) },
});

/** Where chats about the space's TikTok accounts begin. They have only the tools of the channels. */
export function MatrixHome(props: NewTaskHomeProps) {
  const navigate = useNavigate();
  // The passed props come first, so the fixed values win. Leaving has to navigate, because the app
  // is set here and choosing none elsewhere would not change this screen.
  return (
    <TaskHome
      {...props}
      app={matrixOperationsApp}
      chooseTools={chooseTools}
      takesPending={false}
      homeName="matrix"
      onCreated={markMatrixSession}
      onLeaveApp={() => void navigate('/')}
    />
  );
}
