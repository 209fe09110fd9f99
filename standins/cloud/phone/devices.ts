/*
 * Lets computers bind themselves to an account's phone space, share sessions with it and carry out
 * tasks that wait there. A computer registers once and afterwards proves itself with its token in
 * the actions wrapped by asDevice, while the other actions need just the account. Shared messages
 * are numbered rows that both sides read by sequence number. Tasks are handed out on a lease:
 * claim, renew while working, then report the result, which closes the task. Everything lives in
 * the phone space and is saved after each change.
 */
import { hash, randomBytes, randomUUID } from 'node:crypto';
import {
  type Area,
  type CloudRequest,
  type Data,
  Refusal,
  type Service,
  textOf,
} from '../contract.ts';
import { billingOf } from '../enterprise/billing.ts';
import {
  type Device,
  type PhoneSpace,
  phoneSpaceOf,
  type Row,
  type Share,
  type Task,
} from './spaces.ts';

const LEASE_S = 60;
const PAGE_ROWS = 20;

const sha256 = (text: string) => hash('sha256', text);
const isOpen = ({ outcome }: Task) => outcome === undefined;

/**
 * The number of the last row doubles as the version, so an empty share has version 0. This holds
 * only while rows are appended in order and none is taken off the end.
 */
export const versionOf = ({ rows }: Share): number => rows.at(-1)?.seq ?? 0;

export function appendRow(share: Share, row: Omit<Row, 'seq'>): void {
  // A row whose id is already there is passed over without an error, so sending the same message
  // twice neither doubles it nor raises the version.
  if (share.rows.some(({ id }) => id === row.id)) return;
  share.rows.push({ ...row, seq: versionOf(share) + 1 });
}

/** A device takes along its shares and what the phone still wanted from it. */
export function revokeDevice(space: PhoneSpace, deviceId: string): void {
  // Tasks name their share but not the device, so the ids must be gathered before the shares are
  // filtered away.
  const gone = space.shares.filter((share) => share.deviceId === deviceId).map(({ id }) => id);
  space.devices = space.devices.filter(({ id }) => id !== deviceId);
  space.shares = space.shares.filter(({ id }) => !gone.includes(id));
  space.tasks = space.tasks.filter(({ shareId }) => !gone.includes(shareId));
}

interface Caller {
  space: PhoneSpace;
  device: Device;
}

export function deviceActions(service: Service): Area {
  const seconds = () => Math.floor(service.now() / 1_000);

  /** A bad credential of the computer is no lost sign-in, so it is never 401. */
  function deviceOf({ account }: CloudRequest, { deviceId, deviceToken }: Data): Caller {
    const space = phoneSpaceOf(service, account);
    const device = space.devices.find(({ id }) => id === deviceId);
    // An unknown device gives undefined, which equals no hash, so a wrong id and a wrong token end
    // in the same refusal.
    if (device?.tokenHash !== sha256(textOf(deviceToken))) {
      throw new Refusal(403, '设备授权已失效，请重新绑定。');
    }
    return { space, device };
  }

  // Checks the computer first, runs the action, and then saves. The result is not awaited, so an
  // action must finish its changes synchronously; if it throws, this save is skipped.
  const asDevice =
    (run: (caller: Caller, data: Data) => unknown) => (request: CloudRequest, data: Data) => {
      const answer = run(deviceOf(request, data), data);
      service.state.save();
      return answer;
    };

  function lastingShare({ space, device }: Caller, shareId: unknown): Share {
    const share = space.shares.find(({ id }) => id === shareId);
    // A share of another device is answered like one that is gone. Expiry counts from the very
    // second of expiresAt.
    if (!share || share.deviceId !== device.id) throw new Refusal(404, '共享已撤销。');
    if (share.expiresAt <= seconds()) throw new Refusal(403, '共享已过期。');
    return share;
  }

  function leasedTask({ space }: Caller, { approvalId, leaseVersion }: Data): Task {
    const task = space.tasks.find((known) => known.approvalId === approvalId);
    // Each claim raises leaseVersion, so a request that still holds the number of an earlier claim
    // is refused here. Time is not checked: a lease that has run out still counts as long as
    // nobody has claimed the task again.
    if (!task || !isOpen(task) || task.leaseVersion !== leaseVersion) {
      throw new Refusal(409, '任务已由其他请求处理。');
    }
    return task;
  }

  function describeTask({ shares }: PhoneSpace, task: Task) {
    // The outcome is taken out so that it does not travel to the computer with the rest.
    const { content, shareId, outcome: _outcome, ...rest } = task;
    const share = shares.find(({ id }) => id === shareId);
    return {
      ...rest,
      content,
      shareId,
      sessionId: share?.sessionId,
      projectId: share?.projectId,
      action: 'create-report-copy',
      contentHash: sha256(content),
      digest: sha256(`${task.approvalId} ${task.fileName} ${content}`),
    };
  }

  return {
    'device-list': ({ account }) => ({
      spaceId: billingOf(service, account).teamId,
      devices: phoneSpaceOf(service, account).devices.map(({ id, name }) => {
        return { deviceId: id, deviceName: name };
      }),
    }),
    'device-register': ({ account }, { expectedSpaceId, deviceName }) => {
      if (expectedSpaceId !== billingOf(service, account).teamId) {
        throw new Refusal(409, '当前空间已变化。');
      }
      // The token leaves the service only in this answer. Just its hash is stored, so a computer
      // that loses it has to register again.
      const deviceToken = randomBytes(32).toString('base64url');
      const device = { id: randomUUID(), name: textOf(deviceName), tokenHash: sha256(deviceToken) };
      phoneSpaceOf(service, account).devices.push(device);
      service.state.save();
      return { deviceId: device.id, deviceToken };
    },
    'device-revoke': ({ account }, { deviceId }) => {
      revokeDevice(phoneSpaceOf(service, account), textOf(deviceId));
      service.state.save();
      return {};
    },
    /** Shares that have ended stay until they are revoked or replaced. */
    'share-list': asDevice(({ space }) => ({
      items: space.shares.map((share) => {
        const { id: shareId, deviceId, sessionId, mode, projectId, expiresAt, updated } = share;
        const version = versionOf(share);
        return { shareId, deviceId, sessionId, mode, projectId, expiresAt, updated, version };
      }),
    })),
    'share-session': asDevice(({ space, device }, data) => {
      const sessionId = textOf(data['sessionId']);
      const isOther = (share: Share) =>
        share.deviceId !== device.id || share.sessionId !== sessionId;
      // A device has one share for each session. Sharing the session again drops the earlier
      // share, and the new one has a new id, so requests with the old id get a 404.
      space.shares = space.shares.filter(isOther);
      const share: Share = {
        id: randomUUID(),
        deviceId: device.id,
        sessionId,
        title: textOf(data['title']),
        mode: textOf(data['mode']),
        expiresAt: seconds() + Number(data['expiresIn']),
        updated: seconds(),
        rows: [],
        ...(typeof data['projectId'] === 'string' && {
          projectId: data['projectId'],
          projectName: textOf(data['projectName']),
        }),
      };
      // Numbering starts at 1 because `rows` is empty, and appendRow sets `seq` last, so a number
      // sent along by the computer has no effect.
      for (const message of data['messages'] as Omit<Row, 'seq'>[]) {
        appendRow(share, { ...message, origin: 'desktop' });
      }
      space.shares.push(share);
      return { shareId: share.id, expiresAt: share.expiresAt };
    }),
    'revoke-session': ({ account }, { shareId }) => {
      const space = phoneSpaceOf(service, account);
      space.shares = space.shares.filter(({ id }) => id !== shareId);
      space.tasks = space.tasks.filter((task) => task.shareId !== shareId);
      service.state.save();
      return {};
    },
    'session-sync': asDevice((caller, { shareId, expectedVersion, afterSeq, messages }) => {
      const share = lastingShare(caller, shareId);
      const added = Array.isArray(messages) ? (messages as Omit<Row, 'seq'>[]) : [];
      // Only writing needs the current version. If the last row is 7 and the computer expects 6,
      // it has missed a message and must read first; a sync without messages is a plain read and
      // passes with any version.
      if (added.length > 0 && expectedVersion !== versionOf(share)) {
        throw new Refusal(409, '手机上有新消息，请刷新后重试。');
      }
      for (const { id, role, content } of added) {
        appendRow(share, { id, role, content, origin: 'desktop' });
      }
      if (added.length > 0) share.updated = seconds();
      // Forty-five rows read from 0 come as 1 to 20, 21 to 40 and 41 to 45, with hasMore false on
      // the last page. Rows added by this same request are included if they lie beyond afterSeq.
      const after = Number(afterSeq) || 0;
      const unread = share.rows.filter(({ seq }) => seq > after);
      const page = unread.slice(0, PAGE_ROWS);
      // An empty page gives back the caller's own position, so the next sync goes on from the same
      // place.
      const nextSeq = page.at(-1)?.seq ?? after;
      const hasMore = unread.length > page.length;
      return { version: versionOf(share), hasMore, nextSeq, messages: page };
    }),
    'device-claim': asDevice(({ space, device }) => {
      const own = space.shares.filter(({ deviceId }) => deviceId === device.id).map(({ id }) => id);
      // A task is free when it is open, belongs to a share of this device, has not expired and is
      // under no running lease. If a computer falls silent, its task can thus be claimed again
      // after LEASE_S seconds.
      const task = space.tasks.find(
        (waiting) =>
          isOpen(waiting) &&
          own.includes(waiting.shareId) &&
          waiting.leaseUntil <= seconds() &&
          waiting.expiresAt > seconds(),
      );
      if (!task) return {};
      // The new number makes any earlier holder's renewals and results fail in leasedTask.
      task.leaseVersion += 1;
      task.leaseUntil = seconds() + LEASE_S;
      return { task: describeTask(space, task) };
    }),
    'device-renew': asDevice((caller, data) => {
      const task = leasedTask(caller, data);
      // The lease is counted from now and not added to what is left, so renewing often does not
      // pile up time.
      task.leaseUntil = seconds() + LEASE_S;
      return { leaseUntil: task.leaseUntil };
    }),
    'device-result': asDevice((caller, data) => {
      // Setting an outcome closes the task, so a second result for it is refused with 409 and it
      // is not handed out again.
      leasedTask(caller, data).outcome = textOf(data['status']);
      return {};
    }),
  };
}
