/** The service counts in whole units of quota. */
export const QUOTA_PER_POINT = 5_000;

export interface BillingAccount {
  /** The enterprise space that pays, or null for the personal points. */
  teamId: string | null;
  name: string;
  blocked: boolean;
}

export interface AccountProfile {
  username: string;
  storageId?: string | undefined;
  /** Counted in points. */
  balance: number;
  billing?: BillingAccount | undefined;
}

/** What a window hears when the cloud service does not answer. It says nothing about the session. */
export const serviceUnreachableMessage = '暂时无法连接 Orvane，请检查网络后重试';

/** The id under which everything of an account is kept. */
export const ownerIdOf = (profile: AccountProfile): string => profile.storageId ?? profile.username;

/** What a window learns of a finished sign-in. */
export interface SignInSummary {
  username: string;
  apiKey: string;
  apiUrl: string;
  models: string[];
}

export interface Captcha {
  id: string;
  /** A PNG as Base64 text. */
  image: string;
}

export interface WeChatAttempt {
  /** Data URL of the QR code. */
  image: string;
  /** Milliseconds since 1970. */
  expiresAt: number;
}

export type WeChatAttemptState =
  | { status: 'pending' | 'scanned' | 'unlinked' | 'expired' | 'failed' }
  | { status: 'authorized'; account: SignInSummary };

export interface WeChatBindingState {
  /** `pending`, `scanned`, `confirm`, then `bound`; or `conflict` or `expired`. */
  status: string;
  /** WeChat gave an avatar or a nickname. */
  updated?: boolean;
  nickname?: string;
}

/** The answer of the cloud operations that never reject: a result, or a text for the user. */
export interface WorkbenchResult<Result = unknown> {
  result?: Result;
  error?: string;
  /** An HTTP status; 401 and 403 mean that the account is no longer signed in. */
  status?: number;
}

export interface RewardsStatus {
  checkinEnabled: boolean;
  checkedInToday: boolean;
  checkinMinPoints: number;
  checkinMaxPoints: number;
  registrationEnabled: boolean;
  referralCode: string | null;
}

export interface UsageLogEntry {
  id: number;
  requestId?: string;
  /** Seconds since 1970. */
  createdAt: number;
  modelName: string;
  points: number;
}

/** Whether it has the form of the ids by which the service books its requests. */
export const isRequestId = (id: unknown): id is string =>
  typeof id === 'string' && /^(?:[0-9a-f]{32}){1,2}$/.test(id);

/** How the agent's tools are allowed to run in new chats of the account or of one project. */
export type AccessMode = 'approve' | 'smart_approve' | 'auto';

export interface AccessDefault {
  /** Give it back when writing: a write for an older account is refused. */
  revision: number;
  approval?: AccessMode | undefined;
}

export type MemoryScope = 'personal' | 'project';

export interface MemoryEntry {
  category: string;
  content: string;
}

export interface MemoryTalkEntry {
  role: 'user' | 'assistant';
  text: string;
}

export interface KnowledgeHit {
  title: string;
  source: string;
  library: string;
  text: string;
  score: number | null;
  position: number | string | null;
}

export interface SorvelInfo {
  site: string;
  brand: string;
  toolCount: number;
}

export interface SorvelProjectPage {
  projects: { id: string; title: string }[];
  page: number;
  hasNext: boolean;
}

/** One piece of an upload that the cloud has planned. */
export interface MatrixUploadPart {
  uploadUrl: string;
  method: string;
  partNumber: number;
  contentLength: number;
  headers: Record<string, string>;
}
