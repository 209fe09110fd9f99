import type {
  AccessDefault,
  AccessMode,
  AccountProfile,
  Captcha,
  KnowledgeHit,
  MatrixUploadPart,
  MemoryEntry,
  MemoryScope,
  MemoryTalkEntry,
  RewardsStatus,
  SignInSummary,
  SorvelInfo,
  SorvelProjectPage,
  UsageLogEntry,
  WeChatAttempt,
  WeChatAttemptState,
  WorkbenchResult,
} from './account.ts';
import type {
  AppCatalogEntry,
  CloudNotice,
  ModelHealth,
  ModelPrice,
  SkillCatalogEntry,
} from './cloudCatalogs.ts';
import type {
  CloudDocRequest,
  CloudDocState,
  PreviewBrowserRequest,
  PreviewBrowserState,
} from './embeddedViews.ts';
import type {
  FileReadResult,
  FolderDialogResult,
  FolderScan,
  ImportedFile,
  LanguagePackResult,
  PreviewMediaResult,
  ProjectFileContent,
  ProjectFileListing,
  SaveDialogOptions,
  SaveDialogResult,
  SaveDocumentRequest,
  SaveDocumentResult,
  VideoReadAnswer,
  VideoReadRequest,
} from './files.ts';
import type {
  HistoryScanResult,
  ReleaseUpdateState,
  StorageReport,
  UpdateCheckResult,
  UpdaterEvent,
} from './maintenance.ts';
import type { MessageBoxHandler, MessageBoxReply, MessageBoxRequest } from './messageBox.ts';
import type { RendererConfig } from './rendererConfig.ts';
import type { AppSettings, SettableSettingKey } from './settings.ts';

/**
 * Who may call: any window that has the bridge, only the top page of a window, or only the top
 * page of a registered chat window. The core checks it before the handler runs.
 */
export type CallerRule = 'any window' | 'main frame' | 'chat window';

// oxlint-disable-next-line typescript/no-explicit-any -- stands for every operation there is
type AnyCall = (...args: any[]) => unknown;

export interface Operation<Call extends AnyCall = AnyCall, Rule extends CallerRule = CallerRule> {
  readonly channel: string;
  readonly caller: Rule;
  readonly refusal: string;
  /** Absent at run time: it carries the arguments and the answer to the compiler. */
  readonly call?: Call;
}

const notAuthorized = 'This renderer is not authorized for local file access';

/** A request with one answer. */
function ask<Call extends AnyCall>(
  channel: string,
  caller: 'main frame',
  refusal: string,
): Operation<Call, 'main frame'>;
function ask<Call extends AnyCall>(
  channel: string,
  caller: 'any window',
): Operation<Call, 'any window'>;
function ask<Call extends AnyCall>(
  channel: string,
  caller: 'chat window',
): Operation<Call, 'chat window'>;
function ask(channel: string, caller: CallerRule, refusal = notAuthorized): Operation {
  return { channel, caller, refusal };
}

/** A one-way message. Nobody hears of a refused one. */
function tell<Call extends AnyCall>(
  channel: string,
  caller: 'any window',
): Operation<Call, 'any window'>;
function tell<Call extends AnyCall>(
  channel: string,
  caller: 'chat window',
): Operation<Call, 'chat window'>;
function tell(channel: string, caller: CallerRule): Operation {
  return { channel, caller, refusal: notAuthorized };
}

/** First screen of a new window. */
type ChatWindowView =
  | 'chat'
  | 'pair'
  | 'settings'
  | 'sessions'
  | 'schedules'
  | 'recipes'
  | 'skills'
  | 'permission'
  | 'ConfigureProviders';

export interface CreateChatWindowRequest {
  /** A first message. Alone, it goes to a chat window that is already open. */
  query?: string | undefined;
  dir?: string | undefined;
  resumeSessionId?: string | undefined;
  viewType?: ChatWindowView | undefined;
  recipeId?: string | undefined;
}

export interface AppSize {
  width?: number | null | undefined;
  height?: number | null | undefined;
}

/** An app of the agent that gets a window of its own. */
export interface LaunchAppRequest extends AppSize {
  name: string;
  uri: string;
  resizable?: boolean | null | undefined;
  /** The first one serves the app. */
  mcpServers?: string[] | undefined;
  description?: string | null | undefined;
}

export interface ThemeChange {
  mode: 'light' | 'dark';
  useSystemTheme: boolean;
  theme: string;
}

export type LinkOpenResult = 'opened' | 'cancelled' | 'blocked';

export const chatMenuKeys = [
  'copy',
  'quote',
  'copyImage',
  'attach',
  'preview',
  'saveImage',
  'save',
  'reveal',
  'path',
  'copyLink',
  'openLink',
] as const;
export type ChatMenuKey = (typeof chatMenuKeys)[number];

export interface AcpConnectionInfo {
  acpUrl: string;
  /** The core started this agent server and can start it again. */
  isManagedBackend: boolean;
}

export type BrowserId = 'edge' | 'chrome' | 'qq';

/** Every request of a window, by the name under which the window calls it. */
export const operations = {
  // Windows and application
  getIsFullScreen: ask<() => boolean>('get-is-fullscreen', 'any window'),
  isAnyWindowFocused: ask<() => boolean>('is-any-window-focused', 'any window'),
  /** Asks the user where something is unsaved. Whoever gets true loads the page anew. */
  mayDiscardEdits: ask<() => boolean>('may-discard-edits', 'chat window'),
  launchApp: ask<(app: LaunchAppRequest) => void>('launch-app', 'any window'),
  refreshApp: ask<(app: AppSize & { name: string }) => void>('refresh-app', 'any window'),
  closeApp: ask<(name: string) => void>('close-app', 'any window'),
  openExternal: ask<(url: string) => LinkOpenResult>('open-external', 'any window'),
  chatMenu: ask<(keys: ChatMenuKey[], x: number, y: number) => ChatMenuKey | null>(
    'chat-menu',
    'chat window',
  ),
  showMessageBox: ask<(request: MessageBoxRequest) => MessageBoxReply>(
    'show-message-box',
    'chat window',
  ),

  // Settings
  getSetting: ask<(key: string) => unknown>('get-setting', 'any window'),
  setSetting: ask<(key: string, value: unknown) => void>('set-setting', 'any window'),
  setMenuBarIcon: ask<(show: boolean) => boolean>('set-menu-bar-icon', 'any window'),
  /** Undefined where there is no such icon to switch. */
  getMenuBarIconState: ask<() => boolean | undefined>('get-menu-bar-icon-state', 'any window'),
  setDockIcon: ask<(show: boolean) => boolean>('set-dock-icon', 'any window'),
  getDockIconState: ask<() => boolean | undefined>('get-dock-icon-state', 'any window'),
  setWakelock: ask<(enable: boolean) => boolean>('set-wakelock', 'any window'),
  getWakelockState: ask<() => boolean>('get-wakelock-state', 'any window'),
  setSpellcheck: ask<(enable: boolean) => boolean>('set-spellcheck', 'any window'),
  getSpellcheckState: ask<() => boolean>('get-spellcheck-state', 'any window'),
  openNotificationsSettings: ask<() => boolean>('open-notifications-settings', 'any window'),

  // Agent connection, recipes and extensions
  getAcpConnectionInfo: ask<() => AcpConnectionInfo | null>(
    'get-acp-connection-info',
    'any window',
  ),
  getAcpUrl: ask<() => string | null>('get-acp-url', 'any window'),
  getSecretKey: ask<() => string | null>('get-secret-key', 'any window'),
  getAllowedExtensions: ask<() => string[] | null>('get-allowed-extensions', 'any window'),
  declareCloudVision: ask<(providerName: string) => boolean>('orvane-cloud-vision', 'chat window'),
  accessDefault: ask<
    (revision?: number, mode?: AccessMode, projectDirectory?: string) => AccessDefault | null
  >('orvane-access-default', 'chat window'),
  hasAcceptedRecipeBefore: ask<(recipe: object) => boolean>(
    'has-accepted-recipe-before',
    'any window',
  ),
  recordRecipeHash: ask<(recipe: object) => boolean>('record-recipe-hash', 'any window'),
  languagePack: ask<
    (
      operation: 'status' | 'install' | 'remove' | 'check',
      extension: string,
      text?: string,
    ) => LanguagePackResult
  >('orvane-language-pack', 'chat window'),
  orvaneBrowserStatus: ask<(browser: BrowserId) => string | null>(
    'orvane-browser-status',
    'main frame',
    '无效的浏览器状态请求',
  ),
  orvaneEnsureBrowser: ask<(browser: BrowserId) => string>(
    'orvane-browser-install',
    'main frame',
    '无效的浏览器安装请求',
  ),
  checkForOllama: ask<() => boolean>('check-ollama', 'any window'),

  // Files, folders and dialogs; root, parts and name address a file in a folder of the window
  directoryChooser: ask<(startPath?: string) => FolderDialogResult>(
    'directory-chooser',
    'chat window',
  ),
  selectFileOrDirectory: ask<(startPath?: string) => string | null>(
    'select-file-or-directory',
    'any window',
  ),
  selectRecipeFile: ask<() => FileReadResult | null>('select-recipe-file', 'chat window'),
  selectImportSessionFile: ask<() => ImportedFile | null>(
    'select-import-session-file',
    'any window',
  ),
  showSaveDialog: ask<(options: SaveDialogOptions) => SaveDialogResult>(
    'show-save-dialog',
    'any window',
  ),
  openDirectoryInExplorer: ask<(path: string) => boolean>(
    'open-directory-in-explorer',
    'any window',
  ),
  readNimbrelhints: ask<() => FileReadResult>('read-nimbrelhints', 'chat window'),
  writeNimbrelhints: ask<(text: string) => boolean>('write-nimbrelhints', 'chat window'),
  writeFile: ask<(path: string, text: string) => boolean>('write-file', 'any window'),
  ensureDirectory: ask<(path: string) => boolean>('ensure-directory', 'any window'),
  listFiles: ask<(path: string, suffix?: string) => string[]>('list-files', 'any window'),
  scanFolder: ask<(path: string) => FolderScan>('scan-folder', 'chat window'),
  createTaskWorkspace: ask<() => string>('create-task-workspace', 'chat window'),
  libraryFolder: ask<(username: string, operation: 'choose' | 'restore') => string | null>(
    'orvane-library-folder',
    'chat window',
  ),
  composerList: ask<
    (root: string | undefined, parts: string[], search: string) => ProjectFileListing | null
  >('orvane-composer-list', 'chat window'),
  composerRead: ask<(root: string, parts: string[], name: string) => ProjectFileContent>(
    'orvane-composer-read',
    'chat window',
  ),
  composerScreenshot: ask<() => Uint8Array | null>('orvane-composer-screenshot', 'chat window'),
  projectFilePath: ask<(root: string, parts: string[], name: string) => string>(
    'chat-project-path',
    'chat window',
  ),
  /** Null for a file that has not changed since the time in milliseconds that is given last. */
  previewSize: ask<
    (root: string, parts: string[], name: string, changedSince?: number) => number | null
  >('preview-size', 'chat window'),
  previewMedia: ask<(root: string, parts: string[], name: string) => PreviewMediaResult>(
    'preview-media',
    'chat window',
  ),
  releasePreviewMedia: ask<(url?: string) => void>('release-preview-media', 'chat window'),
  previewReveal: ask<(root: string, parts: string[], name: string) => void>(
    'preview-reveal',
    'chat window',
  ),
  previewInCode: ask<(root: string, parts: string[], name: string) => void>(
    'preview-in-code',
    'chat window',
  ),
  copyProjectFile: ask<(root: string, parts: string[], name: string) => boolean>(
    'chat-copy-project-file',
    'chat window',
  ),
  revealPicked: ask<(path: string) => void>('chat-reveal-picked', 'chat window'),
  saveDocument: ask<(request: SaveDocumentRequest, path: string) => SaveDocumentResult>(
    'preview-save',
    'chat window',
  ),
  orvaneSaveImage: ask<(dataUrl: string) => SaveDialogResult>('orvane-save-image', 'chat window'),
  orvaneShowImageInFolder: ask<(path: string) => void>(
    'orvane-show-image-in-folder',
    'chat window',
  ),
  addRecentDir: ask<(path: string) => void>('add-recent-dir', 'any window'),
  listRecentDirs: ask<() => string[]>('list-recent-dirs', 'any window'),
  listGitWorktreeDirs: ask<(directory: string) => string[]>('list-git-worktree-dirs', 'any window'),
  getGitBranchInfo: ask<(directory: string) => { branch: string } | null>(
    'get-git-branch-info',
    'any window',
  ),
  listGitBranches: ask<(directory: string) => string[]>('list-git-branches', 'any window'),
  switchGitBranch: ask<(directory: string, branch: string) => { success: boolean; error?: string }>(
    'switch-git-branch',
    'any window',
  ),

  // Video, speech and media generation
  transcribeVideo: ask<(samples: Float32Array) => string>('video-local-speech', 'chat window'),
  orvaneMatrixPart: ask<(part: MatrixUploadPart, bytes: Uint8Array) => { error?: string }>(
    'orvane-matrix-part',
    'chat window',
  ),

  // Account
  orvaneHasSession: ask<() => boolean>('orvane-has-session', 'any window'),
  orvaneCaptcha: ask<() => Captcha>('orvane-captcha', 'any window'),
  orvaneSignIn: ask<
    (
      accountName: string,
      password: string,
      captcha: { id: string; answer: string },
    ) => SignInSummary
  >('orvane-sign-in', 'chat window'),
  orvaneWeChatStart: ask<() => WeChatAttempt>('orvane-wechat-start', 'chat window'),
  orvaneWeChatPoll: ask<(allowRegistering?: true) => WeChatAttemptState>(
    'orvane-wechat-poll',
    'chat window',
  ),
  orvaneWeChatCancel: ask<() => void>('orvane-wechat-cancel', 'chat window'),
  orvaneGetProfile: ask<() => AccountProfile | null>(
    'orvane-get-profile',
    'main frame',
    'Orvane 积分查询仅允许在主窗口操作',
  ),
  orvaneLogout: ask<(username: string) => { error?: string }>('orvane-logout', 'chat window'),
  orvaneProfile: ask<(username: string, operation: string, data: unknown) => WorkbenchResult>(
    'orvane-profile',
    'chat window',
  ),
  orvaneCommerce: ask<(username: string, operation: string, data: unknown) => WorkbenchResult>(
    'orvane-commerce',
    'chat window',
  ),
  orvaneWorkbenchRequest: ask<
    (area: string, operation: string, payload: object, username: string) => WorkbenchResult
  >('orvane-workbench-request', 'chat window'),
  orvaneMigrateWorkbench: ask<(username: string) => void>(
    'orvane-migrate-workbench',
    'chat window',
  ),
  /** With `foreign` somebody else may have written the text, or a part of it that is no quotation. */
  orvaneWorkbenchDraft: ask<(username: string, text: string, foreign?: true) => void>(
    'orvane-workbench-draft',
    'chat window',
  ),
  orvaneListMemories: ask<(scope: MemoryScope, projectDirectory?: string) => MemoryEntry[]>(
    'orvane-memory-list',
    'chat window',
  ),
  orvaneSaveMemory: ask<
    (category: string, content: string, scope: MemoryScope, projectDirectory?: string) => void
  >('orvane-memory-save', 'chat window'),
  orvaneDeleteMemory: ask<
    (category: string, scope: MemoryScope, projectDirectory?: string) => void
  >('orvane-memory-delete', 'chat window'),
  orvaneAutoExtractMemory: ask<
    (
      sessionId: string,
      entries: MemoryTalkEntry[],
      model: string,
      userMessageCount: number,
      lastUserMessage: string,
      projectDirectory?: string,
    ) => { attempted: boolean; saved: number }
  >('orvane-memory-auto-extract', 'chat window'),
  orvaneGetUsageLogs: ask<
    (fromSeconds: number, toSeconds: number, requestIds?: string[]) => UsageLogEntry[] | null
  >('orvane-usage-logs', 'main frame', '无效的积分记录查询'),
  orvaneGetRewards: ask<() => RewardsStatus | null>(
    'orvane-rewards',
    'main frame',
    '奖励信息仅允许在主窗口读取',
  ),
  orvaneCheckIn: ask<() => void>('orvane-checkin', 'main frame', '签到仅允许在主窗口操作'),
  orvaneKnowledgeSearch: ask<(keyword: string) => KnowledgeHit[]>(
    'orvane-knowledge-search',
    'chat window',
  ),

  // What the cloud publishes, and its workbench
  orvaneGetModelPrices: ask<() => ModelPrice[]>(
    'orvane-model-prices',
    'main frame',
    '模型价格仅允许在主窗口读取',
  ),
  getOrvaneNotices: ask<() => CloudNotice[]>('orvane-notices', 'chat window'),
  orvaneGetModelHealth: ask<() => Record<string, ModelHealth>>(
    'orvane-model-health',
    'main frame',
    '模型状态仅允许在主窗口读取',
  ),
  orvaneGetChatModels: ask<() => string[] | null>('orvane-chat-models', 'chat window'),
  orvaneModelSettings: ask<(operation: 'list' | 'save', data?: object) => WorkbenchResult>(
    'orvane-model-settings',
    'chat window',
  ),
  orvaneGetAppCatalog: ask<(id?: string) => AppCatalogEntry[]>('orvane-app-catalog', 'chat window'),
  orvaneGetSkillCatalog: ask<(ids?: string[]) => SkillCatalogEntry[]>(
    'orvane-skill-catalog',
    'main frame',
    '技能目录仅允许在主窗口读取',
  ),
  orvaneMediaSkill: ask<(revision: number, operation: 'check' | 'install') => boolean>(
    'orvane-media-skill',
    'main frame',
    '无效的技能请求',
  ),
  sorvelStatus: ask<() => boolean>('sorvel-status', 'chat window'),
  sorvelProjects: ask<(query: { page: number; keyword: string }) => SorvelProjectPage>(
    'sorvel-projects',
    'chat window',
  ),
  sorvelConnect: ask<(apiKey: string, site?: string) => string>('sorvel-connect', 'chat window'),
  sorvelInfo: ask<() => SorvelInfo>('sorvel-info', 'chat window'),
  sorvelDisconnect: ask<() => void>('sorvel-disconnect', 'chat window'),
  cloudDoc: ask<(request: CloudDocRequest) => unknown>('cloud-doc', 'chat window'),
  previewBrowser: ask<(request: PreviewBrowserRequest) => unknown>(
    'preview-browser',
    'chat window',
  ),

  // Storage and updates
  inspectOrvaneStorage: ask<() => StorageReport>('orvane-storage-inspect', 'chat window'),
  clearOrvaneStorage: ask<() => StorageReport>('orvane-storage-clear', 'chat window'),
  checkOrvaneUpdate: ask<() => UpdateCheckResult>(
    'orvane-check-update',
    'main frame',
    'Invalid frame',
  ),
  getReadyOrvaneVersion: ask<() => string | null>('orvane-ready-version', 'chat window'),
  checkForUpdates: ask<() => { updateInfo: unknown; error: string | null }>(
    'check-for-updates',
    'any window',
  ),
  downloadUpdate: ask<() => { success: boolean; error: string | null }>(
    'download-update',
    'any window',
  ),
  installUpdate: ask<() => { success: boolean; error: string | null }>(
    'install-update',
    'any window',
  ),
  getUpdateState: ask<() => ReleaseUpdateState | null>('get-update-state', 'any window'),
  isUsingGitHubFallback: ask<() => boolean>('is-using-github-fallback', 'any window'),
  getAutoDownloadDisabled: ask<() => boolean>('get-auto-download-disabled', 'any window'),
};

/** The three requests behind `historyMigration`. */
export const historyOperations = {
  scan: ask<(username: string) => HistoryScanResult>('orvane-history-scan', 'chat window'),
  read: ask<(key: string) => string | null>('orvane-history-read', 'chat window'),
  stop: ask<() => void>('orvane-history-stop', 'any window'),
};

/** One-way messages that a window may send by name. */
export const messages = {
  reactReady: tell<() => void>('react-ready', 'any window'),
  createChatWindow: tell<(request: CreateChatWindowRequest) => void>(
    'create-chat-window',
    'any window',
  ),
  closeWindow: tell<() => void>('close-window', 'any window'),
  reloadApp: tell<() => void>('reload-app', 'any window'),
  restartApp: tell<() => void>('restart-app', 'any window'),
  /** Whether a task runs in this window, each time that changes. */
  reportWorking: tell<(isWorking: boolean) => void>('report-working', 'chat window'),
  /** `names` tells of editors that may be closed. */
  reportUnsavedEdits: tell<(hasEdits: boolean, names?: string) => void>(
    'unsaved-edits',
    'chat window',
  ),
  logInfo: tell<(text: string) => void>('logInfo', 'any window'),
  broadcastThemeChange: tell<(change: ThemeChange) => void>('broadcast-theme-change', 'any window'),
  showNotification: tell<(notification: { title: string; body: string }) => void>(
    'notify',
    'any window',
  ),
  orvaneDraftReceipt: tell<(draftId: string, accepted: boolean) => void>(
    'orvane-draft-receipt',
    'chat window',
  ),
  registerVideo: tell<(attachmentId: string, modelId?: string | null) => void>(
    'video-register',
    'chat window',
  ),
};

/** One-way messages that only the preload itself sends. */
export const replies = {
  messageBoxReady: tell<(hosting: boolean) => void>('orvane-message-box:ready', 'chat window'),
  messageBoxReply: tell<(id: string, answer: MessageBoxReply | null) => void>(
    'orvane-message-box:reply',
    'chat window',
  ),
  videoResult: tell<(jobId: string, answer: VideoReadAnswer) => void>(
    'video-result',
    'chat window',
  ),
  changedText: tell<(changed: ChangedText) => void>('changed-text', 'any window'),
};

/** What a page has stored, and when; null where it has removed a text. */
export interface ChangedText {
  readonly key: string;
  readonly text: string | null;
  readonly time: number;
}

/** What a page does about its storage before its own scripts run. */
export interface StorageAdvice {
  /** What the core has in a later state. */
  readonly later: readonly ChangedText[];
  /** The keys of what the page has in a later state. */
  readonly unknown: readonly string[];
}

/** Questions that stop the window's script until the core has answered. */
export const questions = {
  appVersion: { channel: 'get-app-version' },
  /** Empty when the system names no language. */
  appLocale: { channel: 'get-app-locale' },
  /** Gets when each text of the page's storage was changed; answers a `StorageAdvice`. */
  storageAdvice: { channel: 'get-storage-advice' },
} as const;

export interface StartRecipePayload {
  recipeDeeplink: string;
  recipeParameters: Record<string, string>;
  scheduledJobId?: string;
}

export interface InitialMessageOptions {
  /** The user sends the text, not the window. */
  noAutoSubmit?: boolean;
  /** Somebody else may have written it, or a part of it. */
  foreign?: true;
  /** The window answers with `orvaneDraftReceipt`. */
  draftId?: string;
}

/** What the core tells windows, by channel: the values that follow the event record. */
export interface BridgeEvents {
  'set-initial-message': [text: string, options?: InitialMessageOptions];
  'start-recipe': [payload: StartRecipePayload];
  'add-extension': [link: string];
  'fatal-error': [text: string];
  'focus-input': [];
  'system-resume': [];
  'new-chat': [];
  'set-view': [view: string, section?: string];
  'find-command': [];
  'find-next': [];
  'find-previous': [];
  'use-selection-find': [];
  'toggle-navigation': [];
  'theme-changed': [change: ThemeChange];
  'fullscreen-change': [isFullScreen: boolean];
  'mouse-back-button-clicked': [];
  /** The agent server of another window has ended, perhaps in the middle of a turn. */
  'agent-server-ended': [];
  'orvane-update-ready': [version: string | null];
  'updater-event': [event: UpdaterEvent];
  'orvane-access-changed': [];
  'orvane-message-box:open': [id: string, request: MessageBoxRequest];
  'orvane-message-box:cancel': [id: string];
  'video-read': [jobId: string, request: VideoReadRequest];
  'cloud-doc-state': [state: CloudDocState];
  'preview-browser-state': [state: PreviewBrowserState];
}
export type BridgeEvent = keyof BridgeEvents;

/** How the core answers a request: thrown, an error would arrive amid the platform's own words. */
export type Answer = { value: unknown } | { error: string };

export type CallOf<Row> = Row extends Operation<infer Call> ? Call : never;
export type Asked<Table> = {
  readonly [Key in keyof Table]: (
    ...args: Parameters<CallOf<Table[Key]>>
  ) => Promise<Awaited<ReturnType<CallOf<Table[Key]>>>>;
};
export type Told<Table> = {
  readonly [Key in keyof Table]: (...args: Parameters<CallOf<Table[Key]>>) => void;
};

/** Operations whose call in the window differs from the message it sends. */
interface WindowSide {
  readonly createChatWindow: (request?: CreateChatWindowRequest) => void;
  readonly getSetting: <Key extends keyof AppSettings>(key: Key) => Promise<AppSettings[Key]>;
  readonly setSetting: <Key extends SettableSettingKey>(
    key: Key,
    value: AppSettings[Key],
  ) => Promise<void>;
  readonly orvaneWeChatPoll: (allowRegistering?: boolean) => Promise<WeChatAttemptState>;
  /** A blob is read outside the page, which goes on drawing meanwhile. */
  readonly orvaneMatrixPart: (
    part: MatrixUploadPart,
    bytes: Uint8Array | Blob,
  ) => Promise<{ error?: string }>;
  /** Takes the file as dropped or picked. */
  readonly revealPicked: (file: File) => Promise<void>;
  /** `source` is the picked file, for one that lies outside the project. */
  readonly saveDocument: (
    request: SaveDocumentRequest,
    source?: File,
  ) => Promise<SaveDocumentResult>;
}

/** What a window does by itself, and how it hears from the core. */
interface LocalSide {
  readonly platform: string;
  readonly arch: string;
  readonly getConfig: () => RendererConfig;
  readonly getVersion: () => string;
  /** The page has stored or removed a text: the core keeps a copy of it. */
  readonly noteChangedText: (key: string) => void;
  readonly getPathForFile: (file: File) => string;
  /** Asks for many at once: each question may halt the page for a moment. */
  readonly getPathsForFiles: (files: readonly File[]) => string[];
  readonly historyMigration: Asked<typeof historyOperations>;
  readonly onOrvaneMessageBox: (handler: MessageBoxHandler) => () => void;

  /** Returns the function that ends the subscription, like the other subscriptions here. */
  readonly on: <Channel extends BridgeEvent>(
    channel: Channel,
    listener: (event: unknown, ...payload: BridgeEvents[Channel]) => void,
  ) => () => void;
  /** Calls this window's own listeners; nothing reaches the core. */
  readonly emit: (channel: string, ...values: unknown[]) => void;
  readonly onStartRecipe: (callback: (payload: StartRecipePayload) => void) => () => void;
  readonly onCloudDoc: (callback: (state: CloudDocState) => void) => () => void;
  readonly onPreviewBrowser: (callback: (state: PreviewBrowserState) => void) => () => void;
  readonly onAccessDefaultChanged: (callback: () => void) => () => void;
  readonly onOrvaneUpdateReady: (callback: (version: string | null) => void) => () => void;
  readonly onUpdaterEvent: (callback: (event: UpdaterEvent) => void) => void;
  readonly onVideoRead: (
    handler: (request: VideoReadRequest) => VideoReadAnswer | Promise<VideoReadAnswer>,
  ) => void;
}

/** `window.desktopBridge`. */
export type DesktopBridge = Omit<Asked<typeof operations>, keyof WindowSide> &
  Omit<Told<typeof messages>, keyof WindowSide> &
  WindowSide &
  LocalSide;

/** `window.appConfig`: the window's configuration, its language as it is now. */
export interface AppConfig {
  readonly get: <Key extends keyof RendererConfig>(key: Key) => RendererConfig[Key];
  readonly getAll: () => RendererConfig;
}
