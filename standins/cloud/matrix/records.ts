import type { Data } from '../contract.ts';

export interface MatrixAccount {
  authId: string;
  /** 1 for creators, who can sell products, 2 for traffic accounts. */
  authType: 1 | 2;
  username: string;
  selectionRegion: string;
  remark?: string;
  permissions: string;
  labelId?: string;
  expiresAt: string;
  quotaStatus: 0 | 1;
}

export interface MatrixProduct {
  /** The creators who may sell it. */
  authIds: string[];
  productId: string;
  productTitle: string;
  productRegion: string;
  productPrice: string | undefined;
  currency: string;
  saleNum: number | undefined;
  saleAmount: number | undefined;
}

export interface MatrixAsset {
  /** The asset itself, or the folder. */
  id: string;
  isFolder: boolean;
  /** 1 for videos, 2 for images. */
  assetType: 1 | 2;
  /** "0" is the root. */
  folderId: string;
  folderName?: string;
  createTime: string;
}

export interface MatrixTask {
  taskId: string;
  kind: 'video' | 'image';
  authId: string;
  title: string;
  fileIds: string[];
  scheduledReleaseTime?: string | undefined;
  /** Milliseconds since 1970. */
  createdAt: number;
  /** A status that no longer changes. */
  fixedStatus?: number;
  errorMessage?: string;
}

export interface MatrixRequest {
  id: string;
  requestId: string;
  operation: 'video_create' | 'image_create';
  title: string;
  state: 'pending' | 'rejected' | 'submitting' | 'submitted' | 'failed' | 'unknown';
  actor: string;
  /** Seconds since 1970. */
  createdAt: number;
  taskIds?: string[];
  payload: Data;
}

/** Orders that were granted or bought with points; those paid by WeChat are the account's. */
export interface MatrixOrder {
  id: string;
  requestId: string;
  planId: string;
  name: string;
  state: string;
  method: 'grant' | 'points' | 'wechat';
  priceFen: number;
  points: number;
  accounts: number;
  days: number;
  /** Seconds since 1970, like the next one. */
  createdAt: number;
  paidAt?: number;
}

/** Lists have the newest first. */
export interface MatrixSpace {
  configured: boolean;
  code: string;
  accounts: MatrixAccount[];
  labels: { labelId: string; labelName: string }[];
  products: MatrixProduct[];
  assets: MatrixAsset[];
  /** What the channel tells of a published asset, by its id. */
  figures: { [fileId: string]: object[] };
  tasks: MatrixTask[];
  requests: MatrixRequest[];
  orders: MatrixOrder[];
  nextId: number;
}

export const newNumber = (space: MatrixSpace): string => String(space.nextId++);

/** "2026-05-01 08:30:00", in UTC. */
export const utcText = (milliseconds: number): string =>
  new Date(milliseconds).toISOString().slice(0, 19).replace('T', ' ');

export const millisecondsOf = (utc: string): number => Date.parse(`${utc.replace(' ', 'T')}Z`);
