/*
 * Holds the table of workbench operations that are answered here, with small adapters that turn a
 * call into the arguments of the connector, office, media and phone modules. The gateway takes the
 * first row whose area and operations fit, so a row with named operations must stand before the
 * open row of its area. The `needs` of a row decides what `run` is given: owner rows get neither a
 * token nor `remote`, session rows get both.
 */
import { isConnectorId } from '../../../shared/connectorCatalog.ts';
import { runChannelOperation } from '../../connectors/channels/channelOperations.ts';
import { openChannelScanWindow } from '../../connectors/channelScanWindow.ts';
import {
  readPausedConnectors,
  togglePausedConnector,
} from '../../connectors/connectorPreferences.ts';
import { runOfficeOperation } from '../../connectors/office/officeConnections.ts';
import { openTencentDocsAuthWindow } from '../../connectors/tencentDocs/authWindow.ts';
import { runMediaGeneration } from '../../connectors/media/mediaGeneration.ts';
import { runOfficeJob } from '../../files/office/runOfficeJob.ts';
import { errorMessage } from '../../lib/errorTexts.ts';
import { toolsFolder } from '../../agent-host/toolsFolder.ts';
import { runMobileLinkOp } from '../phone/mobileLinks.ts';
import { ServiceError } from '../serviceClient.ts';
import { officeOperations } from './areas.ts';
import type { LocalRoute, OwnerCall, SessionCall } from './calls.ts';
import { requestMatrix } from './matrixUploads.ts';
import { requestPhoneChat } from './phoneChat.ts';

/**
 * The payload is untyped JSON from a window, so both fields are checked before the preference is
 * touched.
 */
async function toggleConnector({ owner, payload: { id, enabled }, assertActive }: OwnerCall) {
  if (!isConnectorId(id) || typeof enabled !== 'boolean') throw new Error('连接器开关参数有误。');
  return { paused: await togglePausedConnector(owner, id, enabled, assertActive) };
}

/**
 * Binds the authorisation window to the calling window and the owner, so the office code can open
 * it with no more than an optional page.
 */
function runOffice({ caller, operation, payload, owner, assertActive }: OwnerCall) {
  const openTencentAuthorization = (page?: string) =>
    openTencentDocsAuthWindow(caller.window, owner, page);
  return runOfficeOperation({ owner, assertActive, openTencentAuthorization }, operation, payload);
}

/**
 * Builds the document on this computer, then uploads it to the library as base64. Bad input and a
 * failed job both become a `ServiceError`, because the gateway would replace the text of a plain
 * error in this area with its general one about the connection.
 */
async function createOffice({ payload, assertActive, remote }: SessionCall): Promise<unknown> {
  const { name, body, folderId, teamId } = payload;
  // A name of 240 UTF-16 units passes, one of 241 does not.
  if (typeof name !== 'string' || name.length > 240 || typeof body !== 'string') {
    throw new ServiceError('请检查文档名称和内容。', 400);
  }
  const base64 = await runOfficeJob('createDocument', toolsFolder(), name, body).catch(
    (error: unknown) => {
      throw new ServiceError(errorMessage(error), 400);
    },
  );
  assertActive();
  return remote('library', 'upload', { name, base64, folderId, teamId, returnCreatedId: true });
}

/**
 * Adds the two callbacks that the owner row for channels leaves out: one asks the service's
 * `channel-auth` area as this user, the other opens the scan window on top of the calling window.
 */
function runChannel({ caller, owner, operation, payload, assertActive, remote }: SessionCall) {
  return runChannelOperation(
    owner,
    operation,
    payload,
    assertActive,
    (action, data) => remote('channel-auth', action, data),
    (address, platform) => openChannelScanWindow(caller.window, address, platform),
  );
}

/** What the core answers itself; the first row that fits holds. The rest goes to the service. */
export const localRoutes: readonly LocalRoute[] = [
  {
    area: 'publishing',
    operations: ['connectorPreferences'],
    needs: 'owner',
    run: async ({ owner }) => ({ paused: await readPausedConnectors(owner) }),
  },
  { area: 'publishing', operations: ['connectorToggle'], needs: 'owner', run: toggleConnector },
  {
    area: 'publishing',
    operations: officeOperations,
    needs: 'owner',
    run: runOffice,
  },
  {
    area: 'publishing',
    operations: ['status', 'connect', 'disconnect', 'wechatVerify'],
    needs: 'owner',
    // An owner call has no `remote`, so the channel code gets no callbacks here. The names are
    // matched whole: 'status' ends at this row, while 'scanStatus' goes on to the open row below,
    // which needs a session.
    run: ({ owner, operation, payload, assertActive }) =>
      runChannelOperation(owner, operation, payload, assertActive),
  },
  { area: 'publishing', needs: 'session', failure: '渠道请求未成功', run: runChannel },
  { area: 'library', operations: ['createOffice'], needs: 'session', run: createOffice },
  { area: 'workbench', operations: ['phone-chat'], needs: 'session', run: requestPhoneChat },
  { area: 'workbench', operations: ['mobile-link'], needs: 'session', run: runMobileLinkOp },
  {
    area: 'media',
    needs: 'session',
    failure: '请核对生成记录。',
    run: runMediaGeneration,
  },
  { area: 'cloud', operations: ['matrix'], needs: 'session', isPassedOn: true, run: requestMatrix },
];
