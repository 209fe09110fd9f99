/*
 * Shows the model in use on a button and opens a popup with presets and models on one side and the
 * pointed row's details on the other. The rows are computed from the offered ids, the settings and
 * prices in the shared catalog store, and the health that the preset hook returns. A click hands
 * its row to the hook's `choose`, while the model in use comes back in through the `model` prop.
 * Two effects keep preset and model together: one follows a new ranking, the other drops the
 * preset once the model was changed elsewhere.
 */
import { Check, ChevronDown, SlidersHorizontal } from 'lucide-react';
import {
  type KeyboardEvent,
  type Ref,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
} from 'react';
import { toBaseCloudModelId } from '../../../shared/cloudModels.ts';
import { stepsByKey } from '../../shell/ui/arrowKeys.ts';
import { useStore } from '../../lib/store.ts';
import { Popover, PopoverContent, PopoverTrigger } from '../../shell/ui/Popover.tsx';
import {
  cloudModelCatalog,
  refreshCloudModelCatalog,
  setCloudModelSettings,
} from './cloudModelCatalog.ts';
import { CloudModelDetailCard, HOVER_MIN_WIDTH } from './CloudModelDetailCard.tsx';
import { CloudModelIcon } from './CloudModelIcon.tsx';
import {
  buildCloudModelRows,
  type CloudModelRow,
  isRanked,
  modelPresets,
} from './cloudModelRows.ts';
import { formatPriceMultiplier } from './cloudModelSettings.ts';
import { modelTriggerClass } from '../switching/modelTrigger.ts';
import { modelDisplayName } from '../predefinedModels.ts';
import { useCloudModelPreset } from './useCloudModelPreset.ts';

/** Rows that the pointer only crosses on its way to the details stay as they are. */
const HOVER_DELAY_MS = 70;

/** Room for a setting's values at the right: under the pointer they would catch its click. */
const ROOM_FOR_VALUES = { top: 8, right: 180, bottom: 8, left: 8 };

interface CloudModelPickerProps {
  trigger?: Ref<HTMLButtonElement>;
  /** Null for a chat whose session is still to be made; left out where there is no chat. */
  sessionId?: string | null;
  /**
   * Repeated, retired and image model ids may be among them; `buildCloudModelRows` leaves those
   * out.
   */
  models: readonly string[];
  /** The id of the model in use, or an empty text. */
  model: string;
  disabled?: boolean;
  /** A turn is running: a choice holds from the next one on, and no preset changes its model. */
  routingPaused?: boolean;
  onOpen?: () => void;
  /** `byUser` is false when a preset moves on to the model that is now the best for it. */
  onChange: (modelId: string, byUser: boolean) => void;
  /** Leads to the other providers; left out where only these models can be used. */
  onConfigure?: () => void;
}

/** Chooses one of the maker's cloud models, or a preset for which the cloud names the best one. */
export function CloudModelPicker({
  trigger,
  sessionId,
  models,
  model,
  disabled = false,
  routingPaused = false,
  onOpen,
  onChange,
  onConfigure,
}: CloudModelPickerProps) {
  const [open, setOpen] = useState(false);
  // Key of the row whose details are shown. It may name a row that has since gone, which `pointed`
  // below makes up for.
  const [pointedKey, setPointedKey] = useState('');
  // `mode` is the key of a preset's row, such as "mode:1", or empty when a model was chosen
  // directly.
  const { mode, health, choose, last, forget } = useCloudModelPreset(sessionId, open, onChange);
  const { settings, prices, failure } = useStore(cloudModelCatalog);
  const rows = useMemo(
    () => buildCloudModelRows(models, settings, prices, health),
    [models, settings, prices, health],
  );
  const popup = useRef<HTMLDivElement>(null);
  // All rows share this one timer, so entering a row cancels the wait that another one began.
  const hoverTimer = useRef<ReturnType<typeof setTimeout>>(undefined);

  // Until the chosen model is in use, the one before it is shown as it is.
  const isPresetInUse = mode !== '' && (last === '' || last === model);
  // A variant has no row of its own where its base model is offered, so the model in use is looked
  // up by its base id.
  const usedKey = isPresetInUse ? mode : toBaseCloudModelId(model);
  // The rows can change while the popup is open. A lost key falls back to the row in use, then to
  // the first one, so this is undefined only when there are no rows.
  const pointed =
    rows.find(({ key }) => key === pointedKey) ??
    rows.find(({ key }) => key === usedKey) ??
    rows[0];
  // "mode:1" leaves "1", which picks the second name, 均衡.
  const presetName = isPresetInUse ? modelPresets[Number(mode.slice('mode:'.length))] : undefined;
  const modelName = model ? modelDisplayName(model) : '选择模型';
  const label = presetName ? `${presetName} · ${modelName}` : modelName;

  // Moves the chat on when the preset's row now stands for another model: with "mode:2" in use on
  // model a, a ranking that puts b first makes the row's id b, and b is chosen. A preset that the
  // cloud does not rank falls back to the usual default model, and `isRanked` keeps that fallback
  // from replacing the model in use.
  const followPreset = useEffectEvent(() => {
    const row = rows.find(({ key }) => key === mode);
    const canFollow = sessionId && isPresetInUse && !routingPaused && !disabled && !open;
    if (!canFollow || !row || row.id === model || !isRanked(row, health)) return;
    choose(row, false);
  });
  // The end of a turn is a trigger too, so that a ranking which came during the turn is still
  // followed. The other values are read as they are at that moment and start nothing themselves.
  useEffect(() => followPreset(), [health, routingPaused]);

  // Starts as the current model, so the first run of the effect sees no change.
  const knownModel = useRef(model);
  // Tells a change made elsewhere from one that the preset made itself. If `last` is a, a move to
  // a keeps the preset, while a move to b forgets it. Going from no model to a first one does not
  // count as a change.
  const noticeModel = useEffectEvent(() => {
    const isChange = knownModel.current !== '' && knownModel.current !== model;
    knownModel.current = model;
    if (isChange && mode !== '' && model !== last) forget();
  });
  useEffect(() => noticeModel(), [model]);

  // A wait that outlives the picker would set state on a component that is gone.
  useEffect(() => () => clearTimeout(hoverTimer.current), []);

  // Opening starts at the row in use and not at the one last pointed to. A hover still waiting is
  // dropped either way, or it could move the details afterwards.
  function handleOpenChange(nextOpen: boolean): void {
    setOpen(nextOpen);
    clearTimeout(hoverTimer.current);
    if (!nextOpen) return;
    setPointedKey(usedKey);
    onOpen?.();
    // Not awaited: the popup is drawn from the values in the store and drawn again when new ones
    // arrive.
    void refreshCloudModelCatalog();
  }

  // Gives `choose` no second argument, unlike `followPreset`, which passes false for a move that
  // the user did not make.
  function take(row: CloudModelRow): void {
    setOpen(false);
    choose(row);
  }

  // Escaping keeps a quote or backslash in a key from breaking the selector. The result is null
  // while the popup is not mounted.
  function findRow(key: string | undefined): HTMLElement | null {
    return popup.current?.querySelector(`[data-key="${CSS.escape(key ?? '')}"]`) ?? null;
  }

  /** Up and down stay in a column; left and right go from the models to the details and back. */
  function handleKey(event: KeyboardEvent): void {
    if (!(event.target instanceof HTMLElement)) return;
    // Rows carry `data-key`; whatever else has the focus is looked for among the settings of the
    // details.
    const column = event.target.dataset['key'] === undefined ? '[data-setting]' : '[data-key]';
    const items = [...(popup.current?.querySelectorAll<HTMLElement>(column) ?? [])];
    const index = items.indexOf(event.target);
    // An element in neither column, such as the button for more models, keeps the usual effect of
    // its keys.
    if (index < 0) return;
    const step = stepsByKey[event.key];
    // Focusing a row also points to it through `onFocus`, so the details follow the arrow keys
    // without the hover delay.
    if (step) items[step(index, items.length)]?.focus();
    else if (event.key === 'ArrowLeft') findRow(pointed?.key)?.focus();
    else if (event.key === 'ArrowRight') {
      popup.current?.querySelector<HTMLElement>('[data-setting]')?.focus();
    } else return;
    // Reached only for the keys handled above; it stops the list from scrolling as well.
    event.preventDefault();
  }

  // Only the pointed row can be reached with Tab, so the list is a single stop and the arrow keys
  // do the rest.
  const renderRow = (row: CloudModelRow) => {
    const isUsed = row.key === usedKey;
    const price = formatPriceMultiplier(row);
    return (
      <button
        key={row.key}
        type="button"
        aria-pressed={isUsed}
        data-key={row.key}
        tabIndex={row === pointed ? 0 : -1}
        className="flex min-h-[30px] w-full items-center gap-2 rounded-sm px-2 py-1 text-left outline-none data-pointed:bg-background-secondary"
        data-pointed={row === pointed || undefined}
        onFocus={() => setPointedKey(row.key)}
        onPointerEnter={() => {
          // The wait begins anew at each row: a pointer that spends 30 ms on each of three rows
          // changes nothing, while one that rests for 70 ms does.
          clearTimeout(hoverTimer.current);
          hoverTimer.current = setTimeout(() => setPointedKey(row.key), HOVER_DELAY_MS);
        }}
        onPointerLeave={() => clearTimeout(hoverTimer.current)}
        onClick={() => take(row)}
      >
        <span className="text-text-secondary">
          <CloudModelIcon row={row} />
        </span>
        <span className="min-w-0 flex-1 truncate" title={row.name}>
          {row.name}
          {row.preset !== undefined && (
            <span className="ml-2 text-xs text-text-tertiary">{modelDisplayName(row.id)}</span>
          )}
        </span>
        <span className="text-xs text-text-tertiary tabular-nums">{price}</span>
        <Check className={isUsed ? 'size-3.5' : 'invisible size-3.5'} aria-hidden />
      </button>
    );
  };

  // Compared with undefined because the first preset has the index 0, which a plain truth test
  // would put among the models.
  const presetRows = rows.filter(({ preset }) => preset !== undefined);
  const modelRows = rows.filter(({ preset }) => preset === undefined);
  // The detail card is keyed by row, so it starts with fresh state whenever another row is pointed
  // to. The catalog's failure is shown only for a row without settings, since older settings stay
  // usable after a failed refresh.
  return (
    <Popover open={open} onOpenChange={handleOpenChange}>
      <PopoverTrigger
        ref={trigger}
        className={modelTriggerClass}
        disabled={disabled}
        title={label}
        aria-label={`模型：${label}`}
      >
        <span className="truncate">{label}</span>
        <ChevronDown className="size-3 shrink-0" strokeWidth={2} aria-hidden />
      </PopoverTrigger>
      <PopoverContent
        ref={popup}
        side="top"
        align="end"
        collisionPadding={innerWidth >= HOVER_MIN_WIDTH ? ROOM_FOR_VALUES : undefined}
        aria-label="选择模型"
        onKeyDown={handleKey}
        initialFocus={() => findRow(pointed?.key) ?? true}
        className="flex max-h-[min(var(--available-height),420px)] w-[552px] max-w-[calc(100vw-16px)] overflow-hidden p-0 max-[600px]:w-[280px] max-[600px]:flex-col"
      >
        <div className="flex min-h-0 min-w-0 flex-1 flex-col">
          <div className="min-h-0 flex-1 overflow-y-auto overscroll-contain p-1">
            {presetRows.map(renderRow)}
            {presetRows.length > 0 && <hr className="-mx-1 my-1 border-border-primary" />}
            {modelRows.map(renderRow)}
            {rows.length === 0 && (
              <p className="px-2 py-3 text-text-secondary">暂时没有可用的云端模型。</p>
            )}
          </div>
          <div className="border-t p-1 empty:hidden">
            {routingPaused && (
              <p className="px-2 py-1 text-xs text-text-tertiary">新选择在本轮结束后生效。</p>
            )}
            {onConfigure && (
              <button
                type="button"
                className="flex min-h-[30px] w-full items-center gap-2 rounded-sm px-2 py-1 text-left hover:bg-background-secondary focus-visible:bg-background-secondary"
                onClick={() => {
                  // The popup is controlled by `open`, and this plain button would not close it by
                  // itself.
                  setOpen(false);
                  onConfigure();
                }}
              >
                <SlidersHorizontal className="size-4 text-text-secondary" aria-hidden />
                更多模型与服务…
              </button>
            )}
          </div>
        </div>
        {pointed && (
          <div className="flex w-[280px] shrink-0 flex-col overflow-y-auto border-l max-[600px]:w-auto max-[600px]:border-t max-[600px]:border-l-0">
            <CloudModelDetailCard
              key={pointed.key}
              row={pointed}
              health={health[pointed.id]}
              onSaved={setCloudModelSettings}
            />
            {failure && !pointed.pref && (
              <p className="px-4 pb-3 text-xs text-text-warning">{failure}</p>
            )}
          </div>
        )}
      </PopoverContent>
    </Popover>
  );
}
