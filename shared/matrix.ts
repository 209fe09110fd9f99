/**
 * The records of the cloud's TikTok matrix. Those of a workspace carry Unix seconds; those that come
 * from TikTok carry UTC texts like "2026-01-31 08:00:00". Ids are texts.
 */
import type { MatrixUploadPart } from './account.ts';

export interface MatrixWorkspaceSummary {
  /** `team:<id>` or `user:<id>`. */
  readonly scope: string;
  readonly scopeName: string;
  /** The administrator has set the space up. */
  readonly configured: boolean;
  /** The space has a valid plan. */
  readonly active: boolean;
  /** The user decides for the space: authorisations, labels, reviews, orders. */
  readonly canManage: boolean;
  readonly boundCount: number;
  /** The administrator recognises the space by this. */
  readonly code?: string;
  /** Publishing authorisations of the current period. */
  readonly used: number;
  readonly limit: number;
  /** Account slots. */
  readonly capacity: number;
  readonly expiresAt?: number;
  /** Counted in points. */
  readonly balance: number;
  readonly plans: readonly MatrixPlan[];
  readonly orders: readonly MatrixOrder[];
  readonly reviews: readonly MatrixPublishRequest[];
}

export interface MatrixPlan {
  readonly id: string;
  readonly name: string;
  /** Authorisations granted. */
  readonly accounts: number;
  readonly days: number;
  /** 0: not sold for points. */
  readonly points: number;
  /** 0: not sold for WeChat payment. */
  readonly priceFen: number;
}

export interface MatrixOrder {
  readonly id: string;
  readonly name: string;
  readonly state: string;
  /** `grant`: given by the back office. */
  readonly method: 'grant' | 'wechat' | 'points';
  readonly priceFen: number;
  readonly points: number;
  readonly createdAt: number;
  /** The end of what it grants. */
  readonly expiresAt?: number;
}

/** 1: creators, who can sell products. 2: traffic accounts. */
export type MatrixAccountType = 1 | 2;

export interface MatrixAccount {
  readonly authId: string;
  readonly username: string;
  readonly avatarUrl?: string;
  readonly selectionRegion?: string;
  readonly labelId?: string;
  readonly labelName?: string;
  readonly remark?: string;
  readonly permissions?: string;
  readonly expiresAt?: string;
  /** 1: may publish. */
  readonly quotaStatus?: number;
  /** Only sub-accounts have it; they never publish. */
  readonly subAccountId?: string;
}

export interface MatrixPage<Entry> {
  readonly records: readonly Entry[];
  readonly pages: number;
  readonly total: number;
}

export interface MatrixLabel {
  readonly labelId: string;
  readonly labelName: string;
  /** How many accounts carry it. */
  readonly authCount: number;
}

export interface MatrixProduct {
  readonly productId: string;
  readonly productTitle: string;
  readonly productImage?: readonly { readonly url?: string }[];
  readonly productRegion?: string;
  readonly productPrice?: string | number;
  readonly currency?: string;
  readonly saleNum?: number;
  readonly saleAmount?: string | number;
}

export interface MatrixAsset {
  /** 1: a folder; anything else: a file. */
  readonly type: number;
  readonly folderId?: string;
  readonly folderName?: string;
  readonly fileId?: string;
  readonly imageUrl?: string;
  readonly coverImageUrl?: string;
  readonly videoUrl?: string;
  readonly createTime?: string;
}

export interface MatrixAssetStatus {
  /** 2: an uploaded asset. */
  readonly sourceType: number;
  readonly assetId: string;
  readonly postStatus: number;
  readonly videoData?: readonly MatrixVideoFigures[];
}

export interface MatrixVideoFigures {
  readonly tiktokUsername?: string;
  readonly tiktokVideoId?: string;
  readonly orderNum?: number;
  readonly itemSoldCount?: number;
  readonly amount?: string | number;
  readonly currency?: string;
  /** Fractions. */
  readonly anchorDisplayRate?: number;
  readonly clickThroughRate?: number;
  readonly startTime?: string;
  readonly endTime?: string;
}

export interface MatrixMusic {
  readonly id: string;
  readonly title: string;
  readonly author?: string;
}

export interface MatrixMusicPage {
  readonly music: readonly MatrixMusic[];
  readonly has_more?: boolean;
  readonly search_id?: string;
  readonly next_page_token?: string;
}

export type MatrixReviewState =
  | 'pending'
  | 'rejected'
  | 'submitting'
  | 'submitted'
  | 'failed'
  | 'unknown';

export const matrixReviewStateLabels: Readonly<Record<MatrixReviewState, string>> = {
  pending: '待审核',
  rejected: '已驳回',
  submitting: '提交中',
  submitted: '已交付渠道',
  failed: '未提交',
  unknown: '待核对',
};

/** Asks to publish; the space's owner decides. */
export interface MatrixPublishRequest {
  readonly id: string;
  readonly title: string;
  readonly state: MatrixReviewState;
  readonly actor: string;
  readonly createdAt: number;
  readonly taskIds?: readonly string[];
  /** An agent files requests too, and nothing checks what it put there. */
  readonly payload: unknown;
}

interface MatrixPayloadFields {
  /** UTC text; without it, as soon as it is approved. */
  readonly scheduledReleaseTime?: string;
  readonly remark?: string;
  readonly musicId?: string;
  readonly musicTitle?: string;
  readonly musicAuthor?: string;
}

export interface MatrixVideoBatch extends MatrixPayloadFields {
  readonly tasks: readonly MatrixVideoTask[];
}

/** One account and one video. It also carries the video flags that are set, each 0 or 1. */
export interface MatrixVideoTask extends MatrixPayloadFields {
  readonly videoSource: 1;
  readonly fileId: string;
  readonly authType: MatrixAccountType;
  readonly authId: string;
  readonly videoTitle: string;
  /** Traffic accounts only. 1: publish; 2: save as a draft. */
  readonly postType?: 1 | 2;
  readonly privacyLevel?: 'SELF_ONLY' | 'PUBLIC_TO_EVERYONE' | 'MUTUAL_FOLLOW_FRIENDS';
  /** Creators only. */
  readonly productId?: string;
  readonly productTitle?: string;
}

export interface MatrixImagePost extends MatrixPayloadFields {
  /** 1: a linked product; 2: a linked shop; 3: one product for each image. */
  readonly postType: 1 | 2 | 3;
  readonly authId: string;
  readonly postTitle: string;
  readonly images: readonly MatrixPostImage[];
}

export interface MatrixPostImage {
  readonly imageSource: 1;
  readonly fileId: string;
  readonly shopGroupType?: 1;
  readonly productId?: string;
  readonly linkTitle?: string;
}

/** One entry of the publishing calendar. */
export interface MatrixPublishTask {
  readonly taskId: string;
  readonly status: number;
  readonly videoTitle?: string;
  readonly postTitle?: string;
  readonly username?: string;
  readonly authId?: string;
  readonly scheduledReleaseTime?: string;
  readonly createTime: string;
  readonly errorMessage?: string;
}

export interface MatrixQrTicket {
  /** A PNG as a data URL; absent until the administrator has issued an authorisation link. */
  readonly qr?: string;
  readonly expiresAt: number;
}

export interface MatrixUploadPlan {
  readonly key: string;
  readonly uploadId: string;
  readonly parts: readonly MatrixUploadPart[];
  /** ISO 8601. */
  readonly expiresAt: string;
}
