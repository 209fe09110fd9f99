/*
 * Draws the update card, which either announces a version that is ready or checks for one itself.
 * `useOutcome` holds the state that picks the text and the buttons, and a retry leads back to
 * checking. The card also takes care of the keyboard: Escape closes it, and focus inside it is
 * handed to the account panel when it goes.
 */
import { X } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import type { UpdateCheckResult } from '../../../shared/maintenance.ts';
import { desktopBridge } from '../../agent/bridge.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { IconButton } from '../../shell/ui/IconButton.tsx';
import { isEscape } from '../../shell/ui/keys.ts';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { findAnchor, useCardPlacement } from './cardPlacement.ts';
import { rememberReadyUpdateShown } from './updates.ts';

type Outcome = UpdateCheckResult | { state: 'checking' } | { state: 'error' };

const statusTexts = {
  checking: '正在检查更新。如有新版本，将在后台下载。',
  current: '已是最新版本。',
  rollback: '上次更新启动失败，已恢复到可用版本。后续有新版本时会自动更新。',
  unavailable: '当前运行方式不支持自动更新，请使用 Windows 安装版。',
  error: '检查或下载更新失败。请检查网络和磁盘空间后重试。',
};
/**
 * States without an entry get the plain label 关闭.
 */
const closeLabels: { [State in Outcome['state']]?: string } = {
  checking: '后台继续',
  ready: '稍后重启',
};

/**
 * The version counts only at mount, as the initial state. `UpdateReadyPrompt` uses it as the
 * card's key, so another version mounts a new card.
 */
function useOutcome(readyVersion: string | undefined) {
  const [outcome, setOutcome] = useState<Outcome>(
    readyVersion ? { state: 'ready', version: readyVersion } : { state: 'checking' },
  );
  const isChecking = outcome.state === 'checking';
  useEffect(() => {
    if (!isChecking) return;
    // An answer that comes after the card has closed is dropped, and its version is not marked as
    // shown; it can still be offered by itself later.
    let isWanted = true;
    desktopBridge.checkOrvaneUpdate().then(
      (result) => {
        if (!isWanted) return;
        // The user sees this version now, so `offerReadyUpdate` must not bring it up again.
        if (result.state === 'ready') rememberReadyUpdateShown(result.version);
        setOutcome(result);
      },
      () => isWanted && setOutcome({ state: 'error' }),
    );
    return () => void (isWanted = false);
  }, [isChecking]);
  // Going from `error` to `checking` flips `isChecking`, which runs the effect and with it a new
  // check.
  return { outcome, retry: () => setOutcome({ state: 'checking' }) };
}

interface UpdateCardProps {
  /** The card checks for a version when none is given. */
  readyVersion: string | undefined;
  /**
   * Must stay the same function between renders: a new one reruns the layout effect, whose cleanup
   * moves the focus out of the card.
   */
  onClose: () => void;
}

export function UpdateCard({ readyVersion, onClose }: UpdateCardProps) {
  const { outcome, retry } = useOutcome(readyVersion);
  const placement = useCardPlacement();
  const card = useRef<HTMLDialogElement>(null);

  // The dialog is opened by its attribute, not by `showModal`, so Escape needs this listener. It
  // hears the key only while the focus is inside the card.
  useLayoutEffect(() => {
    const element = card.current;
    const closeByKey = (event: KeyboardEvent) => isEscape(event) && onClose();
    element?.addEventListener('keydown', closeByKey);
    // A card that comes by itself leaves the keyboard where it is.
    if (!readyVersion) element?.querySelector('button')?.focus();
    // As a layout effect's cleanup, this runs before React takes the card out of the document, so
    // `contains` can still tell whether the focus was inside. Focus elsewhere is left alone.
    return () => {
      element?.removeEventListener('keydown', closeByKey);
      if (element?.contains(document.activeElement)) findAnchor()?.querySelector('button')?.focus();
    };
  }, [onClose, readyVersion]);

  // In the body, the card is placed against the window, and its classes hide it while a dialog
  // overlay is present.
  return createPortal(
    <div
      style={placement}
      className="ov-no-drag fixed z-40 max-w-[calc(100vw-24px)] [body:has([data-slot=dialog-overlay])_&]:hidden"
    >
      <dialog
        ref={card}
        open
        aria-label="版本更新"
        className="static grid w-full gap-1 rounded-lg border bg-background-primary p-3 text-sm text-text-primary shadow-lg"
      >
        <header className="flex items-center justify-between gap-2">
          <b>{readyVersion ? '发现新版本' : '检查更新'} · Orvane</b>
          <IconButton size="sm" label="关闭更新提示" className="-mr-1" onClick={onClose}>
            <X aria-hidden />
          </IconButton>
        </header>
        {outcome.state !== 'ready' && (
          <p className="text-xs text-text-tertiary">当前版本 {desktopBridge.getVersion()}</p>
        )}
        <output className="flex gap-2 text-pretty text-text-secondary">
          {outcome.state === 'checking' && <Spinner className="mt-0.5" />}
          {outcome.state === 'ready'
            ? `版本 ${outcome.version} 已下载并通过校验。请先保存工作，重启后即可使用。`
            : statusTexts[outcome.state]}
        </output>
        <div className="mt-2 flex flex-wrap justify-end gap-2">
          <Button variant="secondary" size="sm" onClick={onClose}>
            {closeLabels[outcome.state] ?? '关闭'}
          </Button>
          {outcome.state === 'ready' && (
            <Button size="sm" onClick={() => desktopBridge.restartApp()}>
              立即重启
            </Button>
          )}
          {outcome.state === 'error' && (
            <Button size="sm" onClick={retry}>
              重试
            </Button>
          )}
        </div>
      </dialog>
    </div>,
    document.body,
  );
}
