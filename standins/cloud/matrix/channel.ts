/** The side of the short-video platform: accounts, goods, assets, music and publishing tasks. */
import { type Data, Refusal, type Service, textOf } from '../contract.ts';
import { finishUpload, startUpload } from '../uploads.ts';
import { type MatrixAsset, type MatrixTask, newNumber, utcText } from './records.ts';
import { checkManager, type OpenSpace } from './spaces.ts';
import { canStop, PUBLISHED, statusOf, STOPPED, taskRecord } from './tasks.ts';

const MUSIC_PAGE = 20;

/**
 * What an operation returns is its answer; it turns a request down by throwing a `Refusal`.
 */
type Operation = (service: Service, open: OpenSpace, payload: Data) => unknown;

/**
 * Page numbers start at 1. A size of 0 or none becomes 20, and 500 becomes 100. With 45 items at
 * 20 a page there are 3 pages, and the third holds the last five. A page past the end is empty,
 * and an empty list still counts as one page.
 */
function pageOf<Item>(items: readonly Item[], { pageNum, pageSize }: Data) {
  const size = Math.min(100, Math.max(1, Number(pageSize) || 20));
  const page = Math.max(1, Number(pageNum) || 1);
  const pages = Math.max(1, Math.ceil(items.length / size));
  return { records: items.slice((page - 1) * size, page * size), pages, total: items.length };
}

const accounts =
  (authType: 1 | 2): Operation =>
  (_service, { space }, payload) => {
    // Name and remark are searched together, regardless of case; an empty text matches every
    // account.
    const sought = textOf(payload['username']).toLowerCase();
    // The default for `remark` keeps the word "undefined" out of the searched text.
    const found = space.accounts.filter(
      ({ username, remark = '', ...account }) =>
        account.authType === authType &&
        `${username} ${remark}`.toLowerCase().includes(sought) &&
        (!payload['labelId'] || account.labelId === payload['labelId']),
    );
    // The name is looked up at each listing, so a renamed label shows at once; without a label it
    // is undefined.
    const named = found.map((account) => ({
      ...account,
      labelName: space.labels.find(({ labelId }) => labelId === account.labelId)?.labelName,
    }));
    return pageOf(named, payload);
  };

const labels: Operation = (_service, { space }, { authType }) =>
  space.labels.map((label) => {
    // The same labels serve both types of account, but only accounts of the requested type are
    // counted.
    const labelled = space.accounts.filter(
      (account) => account.labelId === label.labelId && account.authType === authType,
    );
    return { ...label, authCount: labelled.length };
  });

/** A change that only the owner may make; its answer says nothing. */
const managed =
  (change: Operation): Operation =>
  (service, open, payload) => {
    // This comes before the change, so a refused user alters nothing. Saving comes last and is
    // skipped when the change throws.
    checkManager(open);
    // A change that returns nothing is answered with an empty object; `products_sync` is one that
    // does return something.
    const answer = change(service, open, payload) ?? {};
    service.state.save();
    return answer;
  };

function labelIn({ space }: OpenSpace, { labelId }: Data) {
  const label = space.labels.find((known) => known.labelId === labelId);
  if (!label) throw new Refusal(404, '没有这个标签，请刷新后重试。');
  return label;
}

/**
 * Names are trimmed first, then must have 1 to 256 characters and differ from all labels of the
 * space. The comparison is exact, so names that differ only in case may stand side by side.
 */
function newLabelName({ space }: OpenSpace, payload: Data): string {
  const name = textOf(payload['labelName']).trim();
  if (!name || name.length > 256) throw new Refusal(400, '请填写标签名称。');
  if (space.labels.some(({ labelName }) => labelName === name)) {
    throw new Refusal(409, '已有同名的标签。');
  }
  return name;
}

const products: Operation = (_service, { space }, payload) => {
  const title = textOf(payload['title']).toLowerCase();
  // A product can belong to several accounts, and only those of the requested account are listed.
  const found = space.products.filter(
    ({ authIds, productId, productTitle }) =>
      authIds.includes(textOf(payload['authId'])) &&
      productTitle.toLowerCase().includes(title) &&
      (!payload['productId'] || productId === payload['productId']),
  );
  return pageOf(found, payload);
};

const syncProducts: Operation = (_service, { space }, { authIds }) => {
  const asked = Array.isArray(authIds) ? authIds : [];
  return asked.map((authId) => {
    const account = space.accounts.find((known) => known.authId === authId);
    // Gives 2 for an account of type 1 whose `quotaStatus` is set, and 4 for any other, including
    // an unknown id. The products themselves are not touched.
    return { authId, syncStatus: account?.authType === 1 && account.quotaStatus ? 2 : 4 };
  });
};

/**
 * Folders and files lie in one list and share `id`; the answer tells them apart by `type` and by
 * the name of the id field.
 */
function assetRecord({ id, isFolder, folderName, createTime }: MatrixAsset) {
  return isFolder
    ? { type: 1, folderId: id, folderName, createTime }
    : { type: 2, fileId: id, createTime };
}

const assets: Operation = (_service, { space }, payload) => {
  const inFolder = space.assets.filter(
    ({ assetType, folderId }) =>
      assetType === payload['assetType'] && folderId === (textOf(payload['folderId']) || '0'),
  );
  // Folders are put first before the pages are cut, so they lead the whole list and not just each
  // page.
  const folders = inFolder.filter(({ isFolder }) => isFolder);
  const files = inFolder.filter(({ isFolder }) => !isFolder);
  return pageOf([...folders, ...files].map(assetRecord), payload);
};

/**
 * The root has the id '0' and no record of its own, so it is given as undefined, which callers
 * turn back into '0'. Any other id, even a missing one, must belong to a folder of this space.
 */
function folderIn({ space }: OpenSpace, id: unknown): MatrixAsset | undefined {
  if (id === '0') return undefined;
  const folder = space.assets.find((asset) => asset.isFolder && asset.id === id);
  if (!folder) throw new Refusal(404, '没有这个文件夹，请刷新后重试。');
  return folder;
}

const createFolder = managed((service, open, payload) => {
  const folderName = textOf(payload['folderName']).trim();
  if (!folderName || folderName.length > 255) throw new Refusal(400, '请填写文件夹名称。');
  // If the parent folder does not exist, `folderIn` throws while the record is being built, so
  // nothing is added.
  open.space.assets.unshift({
    id: newNumber(open.space),
    isFolder: true,
    assetType: payload['assetType'] === 2 ? 2 : 1,
    folderId: folderIn(open, payload['parentFolderId'])?.id ?? '0',
    folderName,
    createTime: utcText(service.now()),
  });
});

/**
 * File ids match only files, and folder ids only folders. Unknown ids are passed over as long as
 * at least one asset is found.
 */
function chosenAssets({ space }: OpenSpace, { uploadedFileIds, folderIds }: Data): MatrixAsset[] {
  const files = Array.isArray(uploadedFileIds) ? uploadedFileIds : [];
  const folders = Array.isArray(folderIds) ? folderIds : [];
  const chosen = space.assets.filter(({ id, isFolder }) =>
    (isFolder ? folders : files).includes(id),
  );
  if (chosen.length === 0) throw new Refusal(404, '素材不存在，可能已被删除。');
  return chosen;
}

/** The assets and all that lies in those that are folders. */
function withContents({ space }: OpenSpace, chosen: readonly MatrixAsset[]): Set<MatrixAsset> {
  // If folder A holds folder B and B holds a file, the walk starts with A, adds B, then reaches B
  // and adds the file. An asset already in the set is not added again, so the walk comes to an
  // end.
  const found = new Set(chosen);
  // A set also visits what is added while it is walked.
  for (const { id, isFolder } of found) {
    for (const asset of isFolder ? space.assets : []) if (asset.folderId === id) found.add(asset);
  }
  return found;
}

const moveAssets = managed((_service, open, payload) => {
  const target = folderIn(open, payload['targetFolderId']);
  const chosen = chosenAssets(open, payload);
  // Moving A into a folder that lies inside A would cut both off from the root. `withContents`
  // includes the chosen folders themselves, so moving A into A is caught too.
  if (target && withContents(open, chosen).has(target)) {
    throw new Refusal(409, '文件夹不能移到它自己里面。');
  }
  if (chosen.some(({ assetType }) => target && target.assetType !== assetType)) {
    throw new Refusal(409, '视频和图片不能放进对方的文件夹。');
  }
  // Only the chosen assets get a new parent; what lies in a moved folder still points to that
  // folder and goes along. All checks are done by now, so a move is not left half made.
  for (const asset of chosen) asset.folderId = target?.id ?? '0';
});

const deleteAssets = managed((_service, open, payload) => {
  // Collected in full before the list is replaced, so that no asset is left behind in a deleted
  // folder.
  const gone = withContents(open, chosenAssets(open, payload));
  open.space.assets = open.space.assets.filter((asset) => !gone.has(asset));
});

/**
 * Sums up all tasks that use a file, and the order of the checks decides. One published task gives
 * 1 even if another was stopped; failing that, any status below `PUBLISHED` gives 2. Only then
 * does a stopped task give -1, and a file without tasks gets 0.
 */
function postStatusOf(tasks: readonly MatrixTask[], fileId: string, now: number): number {
  const statuses = tasks
    .filter(({ fileIds }) => fileIds.includes(fileId))
    .map((task) => statusOf(task, now));
  if (statuses.includes(PUBLISHED)) return 1;
  if (statuses.some((status) => status < PUBLISHED)) return 2;
  return statuses.includes(STOPPED) ? -1 : 0;
}

const assetStatus: Operation = ({ now }, open, payload) => {
  // A chosen folder stands for all files below it, at any depth.
  const files = [...withContents(open, chosenAssets(open, payload))].filter(
    ({ isFolder }) => !isFolder,
  );
  return files.map(({ id }) => {
    const videoData = open.space.figures[id] ?? [];
    // A file with figures counts as published, whatever its tasks say.
    const postStatus = videoData.length > 0 ? 1 : postStatusOf(open.space.tasks, id, now());
    return { sourceType: 2, assetId: id, postStatus, videoData };
  });
};

const finishAsset: Operation = (service, { space, account }, payload) => {
  // Looked up before finishing, so the lines below do not depend on whether the upload is still
  // held afterwards.
  const upload = service.uploads.get(textOf(payload['uploadId']));
  finishUpload(service, account, payload);
  // Covers are finished like other uploads but do not become assets. The rest go to the front of
  // the root.
  if (!upload || upload.isCover) return {};
  space.assets.unshift({
    id: newNumber(space),
    isFolder: false,
    assetType: upload.type.startsWith('image/') ? 2 : 1,
    folderId: '0',
    createTime: utcText(service.now()),
  });
  service.state.save();
  return {};
};

const moods = ['清晨', '午后', '夜色', '节拍', '远方', '微风'];
/**
 * Index 7 gives the id 99008, the title `示例配乐 · 午后 2` and the author `示例乐手 4`. Every fifth track,
 * from the first on, has no author.
 */
const tracks = Array.from({ length: 36 }, (_, index) => ({
  id: String(99_001 + index),
  title: `示例配乐 · ${moods[index % moods.length]} ${Math.floor(index / moods.length) + 1}`,
  author: index % 5 === 0 ? undefined : `示例乐手 ${(index % 4) + 1}`,
}));

const music: Operation = (_service, _open, payload) => {
  const sought = textOf(payload['keyword']);
  // The token is the index at which to start. Without a keyword the first page holds tracks 0 to
  // 19 and gives the token '20'; the second holds the other 16 and sets `has_more` to false. A
  // token is sent even then, so `has_more` tells when to stop.
  const from = Number(payload['page_token']) || 0;
  const found = tracks.filter(({ title, author = '' }) => `${title} ${author}`.includes(sought));
  const until = from + MUSIC_PAGE;
  return {
    music: found.slice(from, until),
    has_more: until < found.length,
    search_id: 'demo-search',
    next_page_token: String(until),
  };
};

const tasks =
  (kind: MatrixTask['kind']): Operation =>
  ({ now }, { space }, { taskId, status, authId, ...page }) => {
    // The status is worked out for the present moment, so the same filter can give other tasks
    // later. It is compared with undefined because a status of 0 must filter too.
    const found = space.tasks.filter(
      (task) =>
        task.kind === kind &&
        (!taskId || task.taskId === taskId) &&
        (!authId || task.authId === authId) &&
        (status === undefined || statusOf(task, now()) === status),
    );
    // The result is undefined when the account of a task is no longer in the space.
    const nameOf = (id: string) => space.accounts.find((known) => known.authId === id)?.username;
    const records = found.map((task) => taskRecord(task, nameOf(task.authId), now()));
    return pageOf(records, page);
  };

const stopTask = managed(({ now }, { space }, { taskIds }) => {
  const ids = Array.isArray(taskIds) ? taskIds : [];
  const found = space.tasks.filter(({ taskId }) => ids.includes(taskId));
  if (found.length === 0) throw new Refusal(404, '没有这个任务。');
  // One task that can no longer be stopped refuses the whole request, and none is changed. Unknown
  // ids are ignored if at least one task is found.
  if (!found.every((task) => canStop(task, now()))) {
    throw new Refusal(409, '任务已开始发布，不能终止。');
  }
  for (const task of found) task.fixedStatus = STOPPED;
});

/**
 * Ties the names of operations to their code. In a Map, unlike a plain object, a name such as
 * `constructor` finds nothing.
 */
export const channelOperations = new Map<string, Operation>(
  Object.entries({
    creators: accounts(1),
    traffic: accounts(2),
    labels,
    label_create: managed((_service, open, payload) => {
      const label = { labelId: newNumber(open.space), labelName: newLabelName(open, payload) };
      open.space.labels.push(label);
    }),
    label_edit: managed((_service, open, payload) => {
      const label = labelIn(open, payload);
      // An unchanged name must skip the check, which would find the label itself and refuse it as
      // a duplicate.
      if (label.labelName !== payload['labelName']) label.labelName = newLabelName(open, payload);
    }),
    label_delete: managed((_service, open, payload) => {
      const { labelId } = labelIn(open, payload);
      const { space } = open;
      space.labels = space.labels.filter((label) => label.labelId !== labelId);
      // Accounts let go of the label too, so none keeps the id of a label that is gone.
      for (const account of space.accounts) if (account.labelId === labelId) delete account.labelId;
    }),
    label_assign: managed((_service, open, payload) => {
      const { authId, authType, labelId } = payload;
      const account = open.space.accounts.find(
        (known) => known.authId === authId && known.authType === authType,
      );
      if (!account) throw new Refusal(404, '没有这个账号。');
      // Null takes the label off; any other value must be the id of an existing label.
      if (labelId === null) delete account.labelId;
      else account.labelId = labelIn(open, payload).labelId;
    }),
    products,
    products_sync: managed(syncProducts),
    upload_start: (service, { account }, payload) => startUpload(service, account, payload),
    upload_finish: finishAsset,
    assets,
    folder_create: createFolder,
    asset_move: moveAssets,
    asset_delete: deleteAssets,
    asset_status: assetStatus,
    music,
    videos: tasks('video'),
    images: tasks('image'),
    video_stop: stopTask,
    image_stop: stopTask,
  } satisfies { [operation: string]: Operation }),
);
