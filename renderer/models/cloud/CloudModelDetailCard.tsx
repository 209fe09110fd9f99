/*
 * Shows the facts and the two changeable settings of one cloud model, and saves a changed setting.
 * Health figures and the current load are display only; effort and context are buttons that open a
 * list of values beside the card. One chooser state holds whichever list is open, so opening one
 * replaces the other. A picked value goes through save, which hands the new settings to the parent
 * with onSaved and then closes the list. A failed save leaves the list open and shows an alert
 * under the rows.
 */
import { ChevronRight } from 'lucide-react';
import { type KeyboardEvent, type PointerEvent, type ReactNode, useRef, useState } from 'react';
import type { ModelHealth } from '../../../shared/cloudCatalogs.ts';
import { classes } from '../../shell/classes.ts';
import { describeCloudModel } from './cloudModelDescriptions.ts';
import { CloudModelOptionChooser } from './CloudModelOptionChooser.tsx';
import type { CloudModelRow } from './cloudModelRows.ts';
import { type CloudModelSettings, saveCloudModelSettings } from './cloudModelSettings.ts';
import {
  describeContext,
  describeEffort,
  describeLatency,
  describeLoad,
} from './cloudModelTexts.ts';
import { modelDisplayName } from '../predefinedModels.ts';

/** Below this width the list of values would cover the facts, so pointing alone opens none. */
export const HOVER_MIN_WIDTH = 826;
/**
 * Percent, on the same 0 to 100 scale as successRate. The comparison uses the unrounded rate, so
 * 94.996 reads as 95.00% but is not coloured as good.
 */
const GOOD_RATE = 95;

interface FactProps {
  label: string;
  title: string;
  value: ReactNode;
  good?: boolean;
  /**
   * The load row uses this to close an open list when the pointer moves up to it from the
   * settings.
   */
  onPointerEnter?: () => void;
}

/**
 * Shared by the plain facts and the setting buttons, so both kinds of row line up.
 */
const factRow = 'flex min-h-[30px] items-center gap-2 rounded-sm px-2 text-sm';

function Fact({ label, title, value, good = false, onPointerEnter }: FactProps) {
  return (
    <div className={factRow} title={title} onPointerEnter={onPointerEnter}>
      <span className="flex-1 text-text-secondary">{label}</span>
      <span className={classes('tabular-nums', good && 'text-text-success')}>{value}</span>
    </div>
  );
}

type Setting = 'effort' | 'context';

/**
 * The open list; null in the state means that none is open.
 */
interface OpenChooser {
  setting: Setting;
  /**
   * The button of the setting. The list is placed by it, and the focus returns to it.
   */
  anchor: HTMLElement;
  /**
   * Whether a key opened the list. It is also part of the list's React key, so a change of it
   * mounts the list anew.
   */
  keyboard: boolean;
}

interface CloudModelDetailCardProps {
  /**
   * Without a pref neither setting can be changed and no list is drawn.
   */
  row: CloudModelRow;
  health: ModelHealth | undefined;
  /** Gets all settings as they are after a save. */
  onSaved: (models: CloudModelSettings[]) => void;
}

export function CloudModelDetailCard({ row, health, onSaved }: CloudModelDetailCardProps) {
  const { id, pref } = row;
  const [chooser, setChooser] = useState<OpenChooser | null>(null);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  // Set at once, unlike busy, which handlers see only after the next render. Two quick clicks in
  // one render would otherwise both start a save.
  const saving = useRef(false);

  function openChooser(setting: Setting, anchor: HTMLElement, keyboard: boolean): void {
    setError('');
    setChooser({ setting, anchor, keyboard });
  }

  // Effort and context are sent together, so a caller changing one passes the current value of the
  // other from pref.
  async function save(effort: string, context: number): Promise<void> {
    if (saving.current) return;
    saving.current = true;
    setBusy(true);
    setError('');
    try {
      const { models } = await saveCloudModelSettings(id, effort, context);
      onSaved(models);
      // Reached only when the save succeeded; after a failure the list stays for another try.
      closeChooser(true);
    } catch (failure) {
      // Anything thrown that is not an Error, or an Error with an empty message, gets the general
      // text.
      setError((failure instanceof Error && failure.message) || '保存失败，请稍后再试');
    } finally {
      saving.current = false;
      setBusy(false);
    }
  }

  // The list's popup does not move the focus when it closes, so this is where it goes back. Pass
  // false when the focus is already right or has gone elsewhere by pointer.
  function closeChooser(restoreFocus: boolean): void {
    if (restoreFocus) chooser?.anchor.focus();
    setChooser(null);
  }

  // Called as a function and not rendered as a component: a component defined in here would be a
  // new type at each render, and React would replace the button that chooser.anchor points to.
  const settingFact = (setting: Setting, label: string, value: string, changeable: boolean) => {
    const isOpen = chooser?.setting === setting;
    return (
      <button
        type="button"
        aria-haspopup={changeable ? 'dialog' : undefined}
        aria-expanded={changeable ? isOpen : undefined}
        // Not `disabled`: the focus must not get lost while a value is saved.
        aria-disabled={!changeable || busy}
        tabIndex={changeable ? 0 : -1}
        data-setting={changeable ? setting : undefined}
        className={classes(
          factRow,
          'w-full text-left',
          changeable
            ? 'hover:bg-background-secondary aria-expanded:bg-background-secondary'
            : 'cursor-default',
        )}
        onPointerEnter={(event: PointerEvent<HTMLButtonElement>) => {
          // Touch and pen also send pointerenter, but only a mouse can rest on a row without
          // pressing it. A window 826 wide still opens on hover, one of 825 needs a click or a
          // key.
          const canPoint = event.pointerType === 'mouse' && innerWidth >= HOVER_MIN_WIDTH;
          // An open list is left as it is: opening it again from here would turn keyboard to false
          // and remount a list that has the focus.
          if (!changeable || busy || isOpen || !canPoint) return;
          openChooser(setting, event.currentTarget, false);
        }}
        onClick={(event) => {
          // aria-disabled does not stop events, so each handler has to check for itself.
          if (!changeable || busy) return;
          // A click made by a key has no count.
          openChooser(setting, event.currentTarget, event.detail === 0);
        }}
        onKeyDown={(event: KeyboardEvent<HTMLButtonElement>) => {
          // If hovering has already opened the list, keyboard turns from false to true, the list
          // is mounted again and this time takes the focus.
          if (event.key === 'ArrowRight' && changeable && !busy) {
            openChooser(setting, event.currentTarget, true);
          } else if (isOpen && (event.key === 'Escape' || event.key === 'ArrowLeft')) {
            // The key was pressed on this button, so the focus is already in place.
            closeChooser(false);
          } else return;
          // Only keys used here are held back. ArrowLeft with no open list goes on to the elements
          // around the card.
          event.preventDefault();
          event.stopPropagation();
        }}
      >
        <span className="flex-1 text-text-secondary">{label}</span>
        <span className="tabular-nums">{value}</span>
        {changeable && <ChevronRight className="size-3.5 text-text-tertiary" aria-hidden />}
      </button>
    );
  };

  const successRate = health?.successRate;
  // Keeps the hint from reading 0 / 0 when there were no requests.
  const counted = health && health.requests > 0;
  // Stays undefined when unknown, so only a known load of 0 is coloured as good.
  const load = pref?.activeRequests;
  const name = modelDisplayName(id);
  return (
    <div data-model-detail className="grid content-start gap-0.5 overflow-y-auto p-2">
      <div className="px-2 pt-1 text-md font-semibold text-pretty">
        {row.preset === undefined ? row.name : `${row.name} · ${name}`}
      </div>
      <p className="px-2 pb-1 text-xs text-pretty text-text-secondary">{describeCloudModel(id)}</p>
      <hr className="-mx-2 my-1 border-border-primary" />
      <Fact
        label="平均延迟"
        title="Orvane 近 1 小时的平均响应时间"
        value={describeLatency(health?.latencyMs)}
      />
      <Fact
        label="通畅度"
        title="Orvane 近 1 小时的请求成功率"
        value={successRate === undefined ? '暂无样本' : `${successRate.toFixed(2)}%`}
        good={successRate !== undefined && successRate >= GOOD_RATE}
      />
      <Fact
        label="繁忙程度"
        title={
          counted
            ? `近 24 小时成功 ${health.successes} / ${health.requests} 次`
            : '本站当前进行中的请求'
        }
        value={describeLoad(load)}
        good={load === 0}
        onPointerEnter={() => setChooser(null)}
      />
      {settingFact(
        'effort',
        '思考强度',
        describeEffort(id, pref),
        Boolean(pref && pref.efforts.length > 0),
      )}
      {settingFact(
        'context',
        '上下文窗口',
        describeContext(pref),
        Boolean(pref && pref.contexts.length > 0),
      )}
      {error && (
        <p role="alert" className="px-2 py-1 text-xs text-text-danger">
          {error}
        </p>
      )}
      {chooser?.setting === 'effort' && pref && (
        <CloudModelOptionChooser
          key={`effort ${chooser.keyboard}`}
          anchor={chooser.anchor}
          label="思考强度"
          options={pref.efforts}
          defaultValue=""
          current={pref.effort}
          busy={busy}
          keyboard={chooser.keyboard}
          onSave={(effort) => void save(effort, pref.context)}
          onBack={closeChooser}
        />
      )}
      {chooser?.setting === 'context' && pref && (
        <CloudModelOptionChooser
          key={`context ${chooser.keyboard}`}
          anchor={chooser.anchor}
          label="上下文窗口"
          options={pref.contexts}
          defaultValue={0}
          current={pref.context}
          busy={busy}
          keyboard={chooser.keyboard}
          onSave={(context) => void save(pref.effort, context)}
          onBack={closeChooser}
        />
      )}
    </div>
  );
}
