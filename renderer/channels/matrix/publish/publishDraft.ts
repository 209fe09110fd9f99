/** What the composer gathers, and the request that is made of it. */
import { cutText } from '../../../../shared/cutText.ts';
import type {
  MatrixAccount,
  MatrixAccountType,
  MatrixAsset,
  MatrixImagePost,
  MatrixMusic,
  MatrixPostImage,
  MatrixVideoBatch,
  MatrixVideoTask,
} from '../../../../shared/matrix.ts';
import { matrixAssetKey } from '../matrixRecords.ts';
import type { MatrixWorkspace } from '../matrixWorkspace.ts';

/**
 * Applies to the title of the request, not to the title of the post or video, which is sent uncut.
 */
const LONGEST_REQUEST_TITLE = 60;

export type PostKind = 'traffic' | 'creator' | 'image';

interface PostKindTerms {
  readonly name: string;
  readonly authType: MatrixAccountType;
  /** The most images of a post, or the most tasks of a request. */
  readonly most: number;
}

/**
 * `authType` both filters the account picker and is sent with each video task, so the two cannot
 * disagree.
 */
export const postKinds: Readonly<Record<PostKind, PostKindTerms>> = {
  traffic: { name: '流量视频', authType: 2, most: 100 },
  creator: { name: '带货视频', authType: 1, most: 100 },
  image: { name: '带货图文', authType: 1, most: 35 },
};

/**
 * The keys are sent as field names of a video task, while the values are only labels.
 */
export const matrixVideoFlags = {
  precheck: '启用预审',
  aigc: 'AI 生成内容',
  disableComment: '禁止评论',
  disableDuet: '禁止合拍',
  disableStitch: '禁止拼接',
  brandContentToggle: '付费推广',
  brandOrganicToggle: '自有业务推广',
} as const;

export type MatrixVideoFlag = keyof typeof matrixVideoFlags;

export const privacyLevels = {
  SELF_ONLY: '仅自己',
  PUBLIC_TO_EVERYONE: '公开',
  MUTUAL_FOLLOW_FRIENDS: '互相关注',
} as const;

export interface ProductLink {
  readonly productId: string;
  readonly title: string;
}

/** The link that counts for all assets; else each has its own, by its key. */
export const SHARED_LINK = 'all';

export interface PublishDraft {
  readonly kind: PostKind;
  readonly accounts: readonly MatrixAccount[];
  readonly assets: readonly MatrixAsset[];
  readonly title: string;
  /** A local date and time, or empty for as soon as possible. */
  readonly schedule: string;
  readonly note: string;
  /**
   * Image posts: 1 one product, 2 the creator's shop, 3 a product for each image. Traffic videos:
   * 1 publish, 2 save as a draft. Creator videos: always 1.
   */
  readonly mode: 1 | 2 | 3;
  /**
   * Keyed by `SHARED_LINK` or by asset key. It may hold entries that the current mode does not
   * use, so read it through `linkKeysOf`.
   */
  readonly links: Readonly<Record<string, ProductLink>>;
  readonly music?: MatrixMusic | undefined;
  readonly privacyLevel: keyof typeof privacyLevels;
  /** The flags that the user has touched, and `precheck`. */
  readonly flags: Readonly<Partial<Record<MatrixVideoFlag, 0 | 1>>>;
}

/**
 * Starts with the most private level, so publishing openly takes a deliberate choice.
 */
export const newDraft = (kind: PostKind): PublishDraft => ({
  kind,
  accounts: [],
  assets: [],
  title: '',
  schedule: '',
  note: '',
  mode: 1,
  links: {},
  privacyLevel: 'SELF_ONLY',
  flags: { precheck: 1 },
});

/** The images of a post, or the tasks: one for each account and video. */
export const countOf = ({ kind, accounts, assets }: PublishDraft): number =>
  kind === 'image' ? assets.length : accounts.length * assets.length;

/**
 * Covers only what can be told from counts and the title. Links, schedule and file ids are checked
 * when the request is built.
 */
export function isComplete(draft: PublishDraft): boolean {
  const count = countOf(draft);
  const { accounts, title, kind } = draft;
  return accounts.length > 0 && title.trim() !== '' && count > 0 && count <= postKinds[kind].most;
}

/**
 * Traffic videos and image posts in shop mode have no product link. Mode 3 gives one key for each
 * image, in the order ticked; everything else shares a single link.
 */
export function linkKeysOf({ kind, mode, assets }: PublishDraft): string[] {
  if (kind === 'traffic' || (kind === 'image' && mode === 2)) return [];
  return kind === 'image' && mode === 3 ? assets.map(matrixAssetKey) : [SHARED_LINK];
}

function utcSchedule(schedule: string): string {
  // A date and time without an offset is read as local time. In UTC+8, "2030-01-01T08:00" ends up
  // as "2030-01-01 00:00:00".
  const time = new Date(schedule);
  // Negated rather than written as `<=`, because an unreadable date gives NaN, for which every
  // comparison is false; this way it is refused too.
  if (!(time.getTime() > Date.now())) throw new Error('请选择未来时间。');
  return time.toISOString().slice(0, 19).replace('T', ' ');
}

/**
 * Empty fields are left out instead of being sent blank. A schedule that is not in the future
 * throws here.
 */
function commonFields({ schedule, note, music }: PublishDraft) {
  const remark = note.trim();
  return {
    ...(schedule && { scheduledReleaseTime: utcSchedule(schedule) }),
    ...(remark && { remark }),
    ...(music && {
      musicId: music.id,
      musicTitle: music.title,
      ...(music.author && { musicAuthor: music.author }),
    }),
  };
}

/**
 * Yields exactly the links the mode needs, or throws if one is incomplete. An empty map therefore
 * means that no product is linked, not that one was forgotten.
 */
function readLinks(draft: PublishDraft): Map<string, ProductLink> {
  return new Map(
    linkKeysOf(draft).map((key) => {
      const { productId = '', title = '' } = draft.links[key] ?? {};
      if (!productId || !title.trim()) throw new Error('请填写商品 ID 和锚点标题。');
      return [key, { productId, title: title.trim() }];
    }),
  );
}

/** Every chosen account must sell every linked product. */
async function checkProducts(
  accounts: readonly MatrixAccount[],
  productIds: ReadonlySet<string>,
  provider: MatrixWorkspace['provider'],
): Promise<void> {
  // Asks one question at a time and stops at the first product not found, so 2 accounts and 3
  // products take at most 6 questions. Without products nothing is asked.
  for (const { authId, username } of accounts) {
    for (const productId of productIds) {
      const question = { authId, productId, pageNum: 1, pageSize: 20 };
      const { records } = await provider('products', question);
      // Needs an exact match; other products in the answer do not count.
      if (records.some((product) => product.productId === productId)) continue;
      throw new Error(`@${username} 未查到商品 ${productId}，请先同步商品。`);
    }
  }
}

function fileIdOf({ fileId }: MatrixAsset): string {
  if (!fileId) throw new Error('请重新选择当前空间上传的素材。');
  return fileId;
}

type Common = ReturnType<typeof commonFields>;

function imagePost(
  draft: PublishDraft,
  common: Common,
  links: ReadonlyMap<string, ProductLink>,
): MatrixImagePost {
  const images = draft.assets.map((asset): MatrixPostImage => {
    const image = { imageSource: 1, fileId: fileIdOf(asset) } as const;
    // The shared link takes precedence; in mode 3 there is none, and the image's own key is used.
    const link = links.get(SHARED_LINK) ?? links.get(matrixAssetKey(asset));
    // `readLinks` has already refused missing links, so only shop mode gets here.
    if (!link) return { ...image, shopGroupType: 1 };
    return { ...image, productId: link.productId, linkTitle: link.title };
  });
  // An image post goes to a single account. The assertion below relies on the caller having
  // checked that one was chosen, as `isComplete` does.
  const [account] = draft.accounts;
  return {
    ...common,
    postType: draft.mode,
    authId: account!.authId,
    postTitle: draft.title.trim(),
    images,
  };
}

function videoBatch(
  draft: PublishDraft,
  common: Common,
  link: ProductLink | undefined,
): MatrixVideoBatch {
  const { kind, mode, privacyLevel, flags, title } = draft;
  // A link marks a creator video. Without one it is a traffic video, where mode 1 publishes with a
  // privacy level and mode 2 saves a draft, which has none.
  const terms = link
    ? { productId: link.productId, productTitle: link.title }
    : mode === 1
      ? ({ postType: 1, privacyLevel } as const)
      : ({ postType: 2 } as const);
  // Goes through the accounts first and the files within each: accounts 0 and 1 with files a and b
  // give 0a, 0b, 1a, 1b.
  const tasks = draft.accounts.flatMap(({ authId }) =>
    draft.assets.map((asset): MatrixVideoTask => ({
      ...common,
      ...flags,
      videoSource: 1,
      fileId: fileIdOf(asset),
      authType: postKinds[kind].authType,
      authId,
      videoTitle: title.trim(),
      ...terms,
    })),
  );
  return { tasks };
}

/** What is sent as `submit`, once everything that can be checked has been. */
export async function requestOf(
  draft: PublishDraft,
  { info, provider }: Pick<MatrixWorkspace, 'info' | 'provider'>,
) {
  // The local checks on schedule and links come first, so a faulty draft fails before the provider
  // is asked.
  const common = commonFields(draft);
  const links = readLinks(draft);
  if (info.boundCount === 0) throw new Error('请先绑定账号。');
  // Images that share a product lead to one question for each account, not one for each image.
  const productIds = new Set([...links.values()].map(({ productId }) => productId));
  await checkProducts(draft.accounts, productIds, provider);
  const isImage = draft.kind === 'image';
  return {
    scope: info.scope,
    operation: isImage ? 'image_create' : 'video_create',
    title: cutText(draft.title.trim(), LONGEST_REQUEST_TITLE),
    payload: isImage
      ? imagePost(draft, common, links)
      : videoBatch(draft, common, links.get(SHARED_LINK)),
  };
}
