/*
 * Lets a user pick a CSV or XLSX report, edit its text on screen, confirm it and then save it as
 * knowledge or open it as a chat draft. `read` fills the `report` state, typing changes it, and
 * `save` and `startDraft` both go through `run`, which writes the outcome back into the same
 * state. `busy` decides which controls are locked, and `isReady` gates both actions. Confirmation
 * belongs to one exact text, since each edit withdraws it.
 */
import { FileSpreadsheet } from 'lucide-react';
import { useRef, useState } from 'react';
import { cutText } from '../../../../shared/cutText.ts';
import { knowledgeTextLimit } from '../../../../shared/enterprise.ts';
import { failureText } from '../../../account/requests.ts';
import { latestOnly } from '../../../lib/latestOnly.ts';
import { useLibraryEdits } from '../../../shell/navigation/unsavedEdits.ts';
import { Badge } from '../../../shell/ui/Badge.tsx';
import { Button } from '../../../shell/ui/Button.tsx';
import { Checkbox } from '../../../shell/ui/Checkbox.tsx';
import { Textarea } from '../../../shell/ui/Input.tsx';
import { Spinner } from '../../../shell/ui/Spinner.tsx';
import { ErrorLine } from '../../../shell/ui/ErrorLine.tsx';
import { SuccessLine } from '../../../shell/ui/SuccessLine.tsx';
import { LONGEST_SOURCE, LONGEST_TITLE } from '../files/knowledgeFile.ts';
import type { KnowledgeDestination } from '../knowledgeScreen.ts';
import { fileTitle } from '../utf8File.ts';
import {
  buildReportDraft,
  type ReportPurpose,
  reportPurposes,
  type ReportStarter,
} from './reportDraft.ts';
import { readReportFile, REPORT_TOO_LONG } from './reportFile.ts';

interface ReportImportPanelProps {
  /**
   * Either target may be missing, and the button that belongs to it is then left out instead of
   * being disabled.
   */
  onStartReport: ReportStarter | undefined;
  destination: KnowledgeDestination | undefined;
}

/**
 * This is the state before a file is chosen, and also the base under the result of a read, so
 * whatever a result leaves out falls back to these values and nothing of the previous file
 * remains.
 */
const empty = {
  fileName: '',
  text: '',
  /** The text as it was read, or went on last. */
  kept: '',
  isConfirmed: false,
  status: '',
  error: '',
};

/**
 * Takes the text of a report, which never leaves the computer as a file. It goes on only once the
 * user has confirmed that nothing personal is left in it.
 */
export function ReportImportPanel({ onStartReport, destination }: ReportImportPanelProps) {
  // The pressed button is found by identity, so this must hold an element of `reportPurposes`
  // itself and not a copy.
  const [purpose, setPurpose] = useState<ReportPurpose>(reportPurposes[0]);
  const [report, setReport] = useState(empty);
  // While reading, the purpose and the file picker stay usable, so another file can replace a slow
  // one. While working, they are locked together with the text and its confirmation.
  const [busy, setBusy] = useState<'reading' | 'working'>();
  // `latestOnly` is passed uncalled as the initialiser, so it runs for the first render and the
  // same counter serves later ones. A new one on each render could not tell that an earlier read
  // is outdated.
  const [startReading] = useState(latestOnly);
  const picker = useRef<HTMLInputElement>(null);
  // Compares with the text last read or handed on, so a file just read does not count as edited,
  // while a single changed character does until an action succeeds.
  useLibraryEdits(report.text !== report.kept);
  const isWorking = busy === 'working';
  // Measured without surrounding white space, because `save` and the draft builder trim the text
  // as well.
  const isTooLong = report.text.trim().length > knowledgeTextLimit;
  const isReady = report.isConfirmed && report.text.trim() !== '' && !isTooLong && !busy;

  async function read(file: File): Promise<void> {
    // Has to be taken before the first wait, so that two reads are ranked by when they began and
    // not by when they finish.
    const isLatest = startReading();
    setReport(empty);
    setBusy('reading');
    // Both outcomes become plain objects to merge into the state, so a file that can't be read
    // ends as an error text and not as a rejected promise.
    const result = await readReportFile(file).then(
      (text) => ({
        fileName: file.name,
        text,
        kept: text,
        status: '本机预览已就绪。请核对并移除敏感内容。',
      }),
      (error: unknown) => ({ error: failureText(error, '无法读取报表。') }),
    );
    // An outdated read touches nothing, not even `busy`, which by now belongs to whatever came
    // after it.
    if (!isLatest()) return;
    // After a failure `fileName` stays empty, which hides the editor and leaves just the error
    // line to be seen.
    setReport({ ...empty, ...result });
    setBusy(undefined);
  }

  function clear(): void {
    // The returned check is dropped on purpose: beginning a new turn is enough to make a pending
    // read outdated, so it can't bring text back after clearing.
    startReading();
    setReport(empty);
    setBusy(undefined);
  }

  /** Nothing that was typed is lost when it fails. */
  async function run(action: () => Promise<string>, failure: (error: unknown) => string) {
    // `report` is the value of the render in which the button was pressed. Writing it back after
    // the wait loses nothing, because the text and the checkbox are disabled while `busy` is
    // 'working'.
    setReport({ ...report, status: '', error: '' });
    setBusy('working');
    // Success moves `kept` up to the current text, which ends the unsaved state. Failure returns
    // an error alone, so the text still counts as edited if it did before.
    const outcome = await action().then(
      (status) => ({ status, kept: report.text }),
      (error: unknown) => ({ error: failure(error) }),
    );
    setReport({ ...report, status: '', error: '', ...outcome });
    setBusy(undefined);
  }

  // The destination's own `save` is renamed because this constant already has that name.
  const save = ({ name, save: saveDocument }: KnowledgeDestination) =>
    run(
      async () => {
        // The title joins the purpose and the file name without its ending, so 七月.xlsx read for
        // finance becomes 财务报表 · 七月. The limit applies to the joined text, prefix included.
        await saveDocument({
          title: cutText(`${purpose.name}报表 · ${fileTitle(report.fileName)}`, LONGEST_TITLE),
          source: cutText(report.fileName, LONGEST_SOURCE),
          text: report.text.trim(),
        });
        return `脱敏报表已保存至「${name}」。`;
      },
      (error) => failureText(error, '未能保存报表，请重试。'),
    );

  // Unlike saving, a failure here shows one fixed sentence whatever the error was. The text is
  // passed untrimmed, since `buildReportDraft` trims it.
  const startDraft = (start: ReportStarter) =>
    run(
      async () => {
        await start(buildReportDraft(purpose, report.text));
        return '';
      },
      () => '未能打开普通对话草稿。资料仍在本页，请重试。',
    );

  return (
    <div className="grid gap-3">
      <div className="flex flex-wrap items-center gap-2">
        <fieldset aria-label="报表用途" className="flex gap-1">
          {reportPurposes.map((offered) => (
            <Button
              key={offered.id}
              variant={offered === purpose ? 'default' : 'outline'}
              size="sm"
              aria-pressed={offered === purpose}
              disabled={isWorking}
              onClick={() => setPurpose(offered)}
            >
              {offered.name}
            </Button>
          ))}
        </fieldset>
        <Button
          variant="outline"
          size="sm"
          disabled={isWorking}
          onClick={() => picker.current?.click()}
        >
          <FileSpreadsheet aria-hidden />
          选择 CSV 或 XLSX 报表
        </Button>
        <Badge>本机预览</Badge>
        <input
          ref={picker}
          hidden
          type="file"
          aria-label="选择 CSV 或 XLSX 报表"
          accept=".csv,.xlsx"
          onChange={({ target }) => {
            // The file is taken out before the input is reset, because the reset empties the list.
            // A cancelled choice yields no file and starts nothing.
            const [file] = target.files ?? [];
            // The same file can be chosen again.
            target.value = '';
            if (file) void read(file);
          }}
        />
      </div>

      {busy === 'reading' && (
        <output className="flex items-center gap-2 text-text-secondary">
          <Spinner />
          正在读取报表…
        </output>
      )}

      {report.fileName && (
        <>
          <div className="flex items-center gap-2">
            <span className="min-w-0 truncate" title={report.fileName}>
              {report.fileName}
            </span>
            <Button variant="ghost" size="xs" disabled={isWorking} onClick={clear}>
              清空
            </Button>
          </div>
          <Textarea
            aria-label="可编辑的脱敏预览"
            rows={6}
            disabled={isWorking}
            value={report.text}
            onChange={({ target }) =>
              setReport({ ...report, text: target.value, isConfirmed: false })
            }
          />
          <Checkbox
            checked={report.isConfirmed}
            disabled={isWorking}
            onChange={({ target }) => setReport({ ...report, isConfirmed: target.checked })}
          >
            我已删除个人资料和其他敏感内容，并确认可按所选操作使用这些文本。
          </Checkbox>
        </>
      )}

      {destination && <p className="text-xs text-text-secondary">保存位置：{destination.name}</p>}
      <div className="flex flex-wrap justify-end gap-2">
        {onStartReport && (
          <Button
            variant={destination ? 'outline' : 'default'}
            disabled={!isReady}
            onClick={() => void startDraft(onStartReport)}
          >
            准备报表对话草稿
          </Button>
        )}
        {destination && (
          <Button disabled={!isReady} onClick={() => void save(destination)}>
            {isWorking && <Spinner />}
            保存脱敏报表到企业项目
          </Button>
        )}
      </div>
      <output className="empty:hidden">
        <SuccessLine text={report.status} />
      </output>
      <ErrorLine text={isTooLong ? REPORT_TOO_LONG : report.error} />
    </div>
  );
}
