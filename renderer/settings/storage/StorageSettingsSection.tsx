/*
 * Shows how much cache and log data can be freed, and frees it on request. `useStorage` scans on
 * mount and sends every scan or clean-up through `follow`, which turns the answer into a report
 * and a phase. The section derives the total, the enabled buttons and the outcome text from these.
 * A failure keeps the last report but blocks cleaning until a scan succeeds.
 */
import { BrushCleaning, FileText, Globe, RefreshCw } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import type { StorageReport } from '../../../shared/maintenance.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { classes } from '../../shell/classes.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { Card } from '../../shell/ui/Card.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { SettingRow, SettingsCard } from '../../shell/ui/SettingRow.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { describeCleanup, formatStorageBytes } from './storageTexts.ts';

type Operation = 'scan' | 'clear';

interface StorageState {
  /** The last answer; it stays on screen through later failures. */
  report?: StorageReport | undefined;
  /**
   * `scan` and `clear` mean that an answer is awaited; `failed` and `idle` say how the last one
   * ended.
   */
  phase: Operation | 'failed' | 'idle';
}

/**
 * `size` names the report field that the row shows; `as const` keeps it a literal type, so that
 * `report[size]` type-checks.
 */
const items = [
  {
    size: 'cacheBytes',
    icon: Globe,
    name: '网页缓存',
    hint: '当前已加载的浏览器分区，下次访问时会重新加载网页资源。',
  },
  {
    size: 'logBytes',
    icon: FileText,
    name: '诊断日志',
    hint: '仅清理超过 24 小时的启动和运行日志。',
  },
] as const;

function useStorage() {
  const [state, setState] = useState<StorageState>({ phase: 'scan' });
  // Both operations answer with a report that replaces the old one. The failure branch takes the
  // report from the current state, since this callback is created once and can't see later
  // renders.
  const follow = useCallback((answer: Promise<StorageReport>) => {
    answer.then(
      (report) => setState({ report, phase: 'idle' }),
      () => setState(({ report }) => ({ report, phase: 'failed' })),
    );
  }, []);
  // `follow` is stable, so the scan runs on mount and not after each render. The initial phase is
  // already `scan`.
  useEffect(() => follow(desktopBridge.inspectOrvaneStorage()), [follow]);
  const run = (phase: Operation) => {
    // Set before the answer arrives, which disables both buttons meanwhile. Spreading the state
    // keeps the old sizes on screen.
    setState({ ...state, phase });
    follow(
      phase === 'scan' ? desktopBridge.inspectOrvaneStorage() : desktopBridge.clearOrvaneStorage(),
    );
  };
  return { ...state, run };
}

function describeOutcome({ report, phase }: StorageState): string {
  if (phase === 'scan') return '正在扫描…';
  if (phase === 'failed') return '读取或清理失败，请重新扫描。';
  // Zero bytes released is still an outcome and reads `0 B`; only without `released` is there no
  // text.
  return report?.released === undefined ? '' : `本次已释放 ${formatStorageBytes(report.released)}`;
}

export function StorageSettingsSection() {
  const { report, phase, run } = useStorage();
  const isBusy = phase === 'scan' || phase === 'clear';
  // Is 0 without a report, which keeps cleaning disabled while the figure shows a dash.
  const total = report ? report.cacheBytes + report.logBytes : 0;
  // Cleaning requires `idle`, not merely that nothing is running: after a failure just the scan
  // button is enabled. `Boolean` around `unavailable` keeps a count of 0 from being rendered as
  // text.
  return (
    <div aria-busy={isBusy} className="flex flex-col gap-3">
      <Card className="gap-0 px-4">
        <div className="flex items-center gap-4 pb-3">
          <div className="flex-1">
            <div className="flex items-center gap-1 text-sm text-text-secondary">
              预计可释放
              <IconButton label="重新扫描" size="sm" disabled={isBusy} onClick={() => run('scan')}>
                <RefreshCw
                  className={classes(phase === 'scan' && 'motion-safe:animate-spin')}
                  aria-hidden
                />
              </IconButton>
            </div>
            <p className="text-[24px] leading-[34px] font-semibold tabular-nums">
              {report ? formatStorageBytes(total) : '—'}
            </p>
          </div>
          <Button
            size="sm"
            className="min-w-28"
            disabled={phase !== 'idle' || total === 0}
            onClick={() => run('clear')}
          >
            {phase === 'clear' ? <Spinner /> : <BrushCleaning aria-hidden />}
            {phase === 'clear' ? '正在清理…' : '一键清理'}
          </Button>
        </div>
        {items.map(({ size, icon: Icon, name, hint }) => (
          <SettingRow
            key={size}
            label={
              <span className="flex items-center gap-2">
                <Icon className="size-4 text-text-secondary" strokeWidth={1.75} aria-hidden />
                {name}
              </span>
            }
            description={<span className="block pl-6">{hint}</span>}
            control={
              <span className="tabular-nums">
                {report ? formatStorageBytes(report[size]) : '—'}
              </span>
            }
          />
        ))}
        <output className="grid border-t pt-3 text-xs text-text-secondary">
          <span className="flex flex-wrap justify-between gap-x-4">
            清理会作用于这台电脑上的 Orvane，不会删除聊天记录、账号登录信息、知识库或本地文件。
            <span className={phase === 'failed' ? 'text-text-danger' : 'text-text-primary'}>
              {describeOutcome({ report, phase })}
            </span>
          </span>
          {Boolean(report?.unavailable) && (
            <span className="text-text-warning">
              部分项目暂时无法访问，显示的大小仅包含已读取的项目。
            </span>
          )}
        </output>
      </Card>
      <SettingsCard
        title="自动清理"
        description="每 6 小时检查过期日志和超过 96 MiB 的单个网页缓存。Windows 更新成功后自动清理旧版程序，保留启动所需文件。"
        action={
          desktopBridge.platform !== 'win32' && (
            <span className="text-xs text-text-tertiary">仅限 Windows</span>
          )
        }
      >
        {report?.maintenance && (
          <p className="text-xs text-text-secondary">{describeCleanup(report.maintenance)}</p>
        )}
      </SettingsCard>
    </div>
  );
}
