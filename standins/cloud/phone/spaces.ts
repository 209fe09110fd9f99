import { billingOf } from '../enterprise/billing.ts';
import type { Service } from '../contract.ts';
import type { Account } from '../state.ts';
import { type Conversation, seededConversations } from './seed.ts';

export interface Device {
  id: string;
  name: string;
  tokenHash: string;
}

export interface Row {
  id: string;
  seq: number;
  role: string;
  content: string;
  origin: 'desktop' | 'cloud';
}

export interface Share {
  id: string;
  deviceId: string;
  sessionId: string;
  title: string;
  mode: string;
  projectId?: string;
  projectName?: string;
  /** Seconds since 1970, as every time here. */
  expiresAt: number;
  updated: number;
  rows: Row[];
}

/** A report that was approved on the phone and waits for the computer. */
export interface Task {
  approvalId: string;
  shareId: string;
  fileName: string;
  content: string;
  expiresAt: number;
  leaseVersion: number;
  leaseUntil: number;
  /** Absent while it waits. */
  outcome?: string;
}

/** What an account has on its phone, apart for each space that pays. */
export interface PhoneSpace {
  devices: Device[];
  shares: Share[];
  tasks: Task[];
  conversations: Conversation[];
}

export function phoneSpaceOf(service: Service, account: Account): PhoneSpace {
  const { teamId } = billingOf(service, account);
  const spaces = service.state.section('phone', {} as { [space: string]: PhoneSpace }, account);
  return (spaces[teamId ?? 'personal'] ??= {
    devices: [],
    shares: [],
    tasks: [],
    conversations: seededConversations(Math.floor(service.now() / 1_000)),
  });
}
