/*
 * Shows the form for a place in the drive and, once an answer has arrived, the items found there.
 * The form is sent through `reader.browse`, while folders, the way back to the root and the next
 * page go through `reader.goTo` with the place of the current listing. Everything shown comes from
 * the reader's store, so the component keeps no state of its own. A row opens a folder, previews a
 * file, or says that its type can't be previewed.
 */
import { Folder } from 'lucide-react';
import { useStore } from '../../../lib/store.ts';
import { FileTypeIcon } from '../../../shell/files/FileTypeIcon.tsx';
import { closeLibraryForm } from '../../../shell/navigation/unsavedEdits.ts';
import { Button } from '../../../shell/ui/Button.tsx';
import { Field } from '../../../shell/ui/Field.tsx';
import { Form } from '../../../shell/ui/Form.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import {
  type DriveItem,
  type DrivePlace,
  isFolder,
  isPreviewable,
  type WeComConnection,
  type WeComReader,
} from './weComReader.ts';

/**
 * The inputs appear in the order of these keys, and the type demands a label for each part of a
 * `DrivePlace`.
 */
const fields: Readonly<Record<keyof DrivePlace, string>> = {
  user: '操作成员 UserID',
  space: '微盘空间 ID',
  folder: '文件夹 ID（选填）',
};

interface DriveBrowserProps {
  reader: WeComReader;
  connection: WeComConnection;
}

/** The company's drive: a place in it, and what lies there. */
export function DriveBrowser({ reader, connection }: DriveBrowserProps) {
  const { form, listing } = useStore(reader.state);
  const busy = useStore(reader.actions.isBusy);
  // This is the place that was really listed, trimmed by the reader, and not what the inputs hold.
  // Typing in the form drops the listing, so the buttons for the root and the next page vanish
  // with it and can't act on a place that no longer matches the form.
  const place = listing?.place;
  const next = listing?.next;
  return (
    <>
      <Form
        className="grid gap-3"
        onSubmit={() => void closeLibraryForm(() => void reader.browse(connection))}
      >
        <p className="text-xs text-pretty text-text-secondary">
          在企微管理后台为应用开通微盘权限。填写有读取权限的操作成员账号和空间 ID。
        </p>
        <div className="grid gap-3 @lg:grid-cols-3">
          {(Object.keys(fields) as (keyof DrivePlace)[]).map((name) => (
            <Field key={name} label={fields[name]}>
              <Input
                required={name !== 'folder'}
                maxLength={256}
                disabled={busy}
                value={form[name]}
                onChange={({ target }) => reader.editForm({ [name]: target.value })}
              />
            </Field>
          ))}
        </div>
        <div className="flex flex-wrap gap-2">
          <Button type="submit" size="sm" disabled={busy}>
            浏览微盘文件
          </Button>
          {place?.folder && (
            <Button
              variant="outline"
              size="sm"
              disabled={busy}
              onClick={() => void reader.goTo(connection, { ...place, folder: '' })}
            >
              返回空间根目录
            </Button>
          )}
          {place && next !== undefined && (
            <Button
              variant="outline"
              size="sm"
              disabled={busy}
              onClick={() => void reader.goTo(connection, place, next)}
            >
              下一页
            </Button>
          )}
        </div>
      </Form>
      {listing?.items.length === 0 && <p className="text-text-secondary">此位置未返回文件。</p>}
      {listing && listing.items.length > 0 && (
        <ul
          aria-label="微盘文件"
          // The preview stays in reach below a long list.
          className="max-h-80 overflow-y-auto rounded-lg border [scrollbar-gutter:stable]"
        >
          {listing.items.map((item) => (
            <DriveRow
              key={item.fileid}
              reader={reader}
              connection={connection}
              place={listing.place}
              item={item}
            />
          ))}
        </ul>
      )}
    </>
  );
}

interface DriveRowProps extends DriveBrowserProps {
  /**
   * The place of the listing that holds this row. Its `user` is needed again to download a file.
   */
  place: DrivePlace;
  item: DriveItem;
}

function DriveRow({ reader, connection, place, item }: DriveRowProps) {
  const busy = useStore(reader.actions.isBusy);
  const { fileid, file_name: name } = item;
  // A folder keeps the user and space and replaces just the folder id, starting at offset 0. It is
  // opened directly because `goTo` leaves the preview alone, whereas previewing a file discards
  // the current preview and therefore passes through `closeLibraryForm`, as submitting the form
  // does.
  const act = isFolder(item)
    ? () => void reader.goTo(connection, { ...place, folder: fileid })
    : () => void closeLibraryForm(() => void reader.previewDriveFile(connection, place, item));
  return (
    <li className="flex min-h-10 items-center gap-2 px-3 not-first:border-t">
      {isFolder(item) ? (
        <Folder aria-hidden className="size-4 shrink-0 text-text-secondary" strokeWidth={1.75} />
      ) : (
        <FileTypeIcon name={name} className="size-4 shrink-0" />
      )}
      <span className="min-w-0 flex-1 truncate" title={name}>
        {name}
      </span>
      {isFolder(item) || isPreviewable(item) ? (
        <Button
          variant="ghost"
          size="xs"
          disabled={busy}
          aria-label={`${isFolder(item) ? '打开文件夹' : '预览文件'} ${name}`}
          onClick={act}
        >
          {isFolder(item) ? '打开文件夹' : '预览文件'}
        </Button>
      ) : (
        <span className="text-xs text-text-tertiary">文件类型暂不支持文本预览</span>
      )}
    </li>
  );
}
