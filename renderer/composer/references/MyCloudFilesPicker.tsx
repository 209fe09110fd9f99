/*
 * Lists the cloud files of the signed-in user, narrowed by a name search, and hands the chosen one
 * to the host either as a file or as a quotation of its text. `choose` admits one reading at a
 * time and shows failures, while `read` does the work and reports trouble by throwing. The list is
 * kept together with the username it was loaded for, and the download uses that same name.
 */
import { useMemo, useState } from 'react';
import type { LibraryFile } from '../../../shared/library.ts';
import { coreErrorText, desktopBridge } from '../../agent/bridge.ts';
import { useStore } from '../../lib/store.ts';
import { useIsShown } from '../../lib/useIsShown.ts';
import { useLoaded } from '../../lib/useLoaded.ts';
import { accountState, currentUser } from '../../account/panel/accountState.ts';
import { isImageFile } from '../../shell/files/attachmentFiles.ts';
import { FileTypeIcon } from '../../shell/files/FileTypeIcon.tsx';
import { downloadLibraryFile, listLibraryFiles } from '../../shell/files/libraryFiles.ts';
import { formatBytes } from '../../shell/texts/formats.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { LongTable, LongTableName, LongTableRow } from '../../shell/ui/LongTable.tsx';
import { addIntakeAttachments } from '../attachments/attachmentItems.ts';
import { FileName } from '../../shell/files/FileName.tsx';
import { quoteCloudFile } from './quotes.ts';

/**
 * Counted in UTF-16 units of the extracted text, not in bytes of the file: 24,000 pass, 24,001 are
 * refused.
 */
const LONGEST_QUOTE = 24_000;
/**
 * Judged by the name's ending alone, in either case: `a.JPG` passes, `a.pptx` does not.
 */
const QUOTABLE = /\.(?:png|jpe?g|webp|pdf|docx|xlsx|md|txt|csv|json)$/i;
const columns = 'grid grid-cols-[minmax(0,1fr)_72px] gap-3 px-2';

interface MyCloudFilesPickerProps {
  onInsert: (text: string) => void;
  onFiles: (files: File[]) => void;
  /** A digital employee reads the files itself. */
  employee: boolean;
}

/**
 * Returns the username along with the files, so that a later download asks for the account that
 * the list belongs to.
 */
async function listOwnFiles() {
  const profile = await desktopBridge.orvaneGetProfile();
  // This text is not shown; the picker sees just that loading failed and draws its own line with a
  // retry button.
  if (!profile) throw new Error('Nobody is signed in');
  const { username } = profile;
  return { username, files: (await listLibraryFiles(username)).files };
}

/** The file's text as a quotation. Fails with a text for the user. */
async function quoteFile(file: File): Promise<string> {
  // Uses the intake for attachments to extract the text, starting from no earlier attachments.
  const [item] = await addIntakeAttachments([], [file]);
  // A missing item, an empty text and one that is too long all end in the same message, which
  // `choose` shows.
  if (!item?.text || item.text.length > LONGEST_QUOTE) {
    throw new Error('正文过长或无法解析，请下载后添加本地文件。');
  }
  return quoteCloudFile(file.name, item.text);
}

export function MyCloudFilesPicker({ onInsert, onFiles, employee }: MyCloudFilesPickerProps) {
  const [attempt, setAttempt] = useState(0);
  // Nothing of one account is shown to the next one.
  const user = useStore(accountState, currentUser);
  // The key holds the attempt and the user, so both a press of the retry button and a change of
  // account make a new one.
  const { value: own, hasFailed } = useLoaded(`${attempt} ${user}`, listOwnFiles);
  const [query, setQuery] = useState('');
  // The id of the file being read, or '' when none is. It dims all rows but changes the label of
  // just one.
  const [reading, setReading] = useState('');
  const [problem, setProblem] = useState('');
  const isShown = useIsShown();
  const term = query.trim().toLowerCase();
  // An empty `term` keeps every file, because each name includes ''.
  const files = useMemo(
    () => (own?.files ?? []).filter(({ name }) => name.toLowerCase().includes(term)),
    [own, term],
  );

  async function read({ id, name }: LibraryFile, username: string): Promise<void> {
    // Checked before the download, so a refused format costs no transfer. It holds for a digital
    // employee as well.
    if (!QUOTABLE.test(name)) {
      throw new Error('此格式暂不支持直接引用，请从资料库下载后添加本地文件。');
    }
    const file = await downloadLibraryFile(username, id);
    // An image has no text to quote, so it goes along as a file for everyone; other formats do so
    // only for an employee.
    const isFile = employee || isImageFile(file);
    const quote = isFile ? '' : await quoteFile(file);
    // Stands after the last await: if the picker was closed during the download or the extraction,
    // the host gets nothing.
    if (!isShown()) return;
    if (isFile) onFiles([file]);
    else onInsert(quote);
  }

  async function choose(file: LibraryFile): Promise<void> {
    // The rows are only marked with `aria-disabled`, which does not stop clicks, so a second
    // choice has to be turned away here.
    if (reading || !own) return;
    setReading(file.id);
    setProblem('');
    try {
      await read(file, own.username);
    } catch (error) {
      setProblem(coreErrorText(error) || '读取失败，请重试。');
    }
    setReading('');
  }

  function drawRow(place: number) {
    const file = files[place];
    // A place beyond the end of the filtered list draws nothing.
    if (!file) return null;
    const { id, name, size } = file;
    const label = reading === id ? '读取中…' : '引用到对话';
    return (
      <LongTableRow key={id} columns={columns} place={place}>
        <LongTableName
          title={name}
          aria-label={`${name} ${label}`}
          // A disabled button would lose the keyboard.
          aria-disabled={reading !== ''}
          className="aria-disabled:cursor-default aria-disabled:opacity-50"
          onClick={() => void choose(file)}
        >
          <FileTypeIcon name={name} className="size-4" />
          <FileName name={name} />
          <span className="ml-auto shrink-0 text-xs text-text-info">{label}</span>
        </LongTableName>
        <td className="self-center text-right text-xs text-text-tertiary">{formatBytes(size)}</td>
      </LongTableRow>
    );
  }

  // A list can be empty for two reasons: the search matches no name, or there are no files yet.
  const empty = term ? '没有匹配的文件' : '请先在侧栏「资料库」上传文件。';
  return (
    <>
      <Input
        type="search"
        className="[&::-webkit-search-cancel-button]:grayscale"
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- it opens to be typed into
        autoFocus
        aria-label="搜索我的云资料"
        placeholder="搜索我的云资料"
        value={query}
        onChange={({ target }) => {
          setQuery(target.value);
          // The message belongs to the file chosen last and would otherwise stay while the user
          // looks for another.
          setProblem('');
        }}
      />
      <ErrorLine text={problem} />
      {hasFailed && (
        <div className="flex items-center gap-2">
          <ErrorLine text="无法读取个人云资料，请检查登录状态或网络。" />
          <Button variant="outline" size="xs" onClick={() => setAttempt(attempt + 1)}>
            重试
          </Button>
        </div>
      )}
      <output className="text-text-secondary empty:hidden">
        {!own && !hasFailed && '正在加载…'}
        {own && files.length === 0 && empty}
      </output>
      {files.length > 0 && (
        <div className="-mr-3 min-h-0 flex-1 overflow-y-auto pr-3">
          <LongTable label="我的云资料" columns={columns} count={files.length} drawRow={drawRow}>
            <th>文件名</th>
            <th className="text-right!">大小</th>
          </LongTable>
        </div>
      )}
    </>
  );
}
