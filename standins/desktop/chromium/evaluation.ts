import type { ProtocolEvent, ProtocolSession } from './chromium-process.ts';

const PATH_REQUEST = 'path request';

type ExceptionDetails = ProtocolEvent<'Runtime.exceptionThrown'>['exceptionDetails'];

export async function evaluate(
  session: ProtocolSession,
  options: { expression: string; userGesture?: boolean; contextId?: number },
): Promise<any> {
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    ...options,
    awaitPromise: true,
    returnByValue: true,
  });
  if (!exceptionDetails) return result.value;
  throw new Error(describeException(exceptionDetails).split('\n')[0]);
}

export function describeException({ exception, text }: ExceptionDetails): string {
  return exception?.description ?? text;
}

async function pathOf(session: ProtocolSession, objectId = ''): Promise<string> {
  try {
    return (await session.send('DOM.getFileInfo', { objectId })).path;
  } catch {
    // It is no file.
    return '';
  }
}

/**
 * The preload asks for the paths of picked files by pausing itself: they are written into the stopped
 * function. Pauses of others are left to whoever debugs the page.
 */
export async function answerPathRequest(
  session: ProtocolSession,
  { callFrames }: ProtocolEvent<'Debugger.paused'>,
): Promise<void> {
  const [frame] = callFrames;
  if (frame?.functionName !== 'findPaths') return;
  const { callFrameId } = frame;
  try {
    const { result } = await session.send('Debugger.evaluateOnCallFrame', {
      callFrameId,
      expression: '_files',
      objectGroup: PATH_REQUEST,
    });
    const { result: members } = await session.send('Runtime.getProperties', {
      objectId: result.objectId ?? '',
      ownProperties: true,
    });
    const files = members.filter(({ name }) => name !== 'length');
    const paths = await Promise.all(files.map(({ value }) => pathOf(session, value?.objectId)));
    // Chromium takes this one in by another way than `resume`, which could overtake it.
    await session.send('Debugger.evaluateOnCallFrame', {
      callFrameId,
      expression: `paths = ${JSON.stringify(paths)}`,
    });
  } catch {
    // The page has gone.
  } finally {
    session.tell('Debugger.resume');
    session.tell('Runtime.releaseObjectGroup', { objectGroup: PATH_REQUEST });
  }
}
