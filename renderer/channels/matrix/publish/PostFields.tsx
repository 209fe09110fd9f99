/*
 * Edits the content of a draft: title, mode, visibility, product links, flags, music, schedule and
 * note. Nothing is stored here; the inputs show the draft's values and report a partial draft
 * through `change`. Which fields appear follows from kind and mode, and `linkKeysOf` decides how
 * many product links are asked for, the same function that the request is later built with.
 */
import { Checkbox } from '../../../shell/ui/Checkbox.tsx';
import { Field } from '../../../shell/ui/Field.tsx';
import { FilterButton } from '../../../shell/ui/FilterButton.tsx';
import { Input } from '../../../shell/ui/Input.tsx';
import { LongTextField } from '../../../shell/ui/LongTextField.tsx';
import { MusicPicker } from './MusicPicker.tsx';
import {
  linkKeysOf,
  type MatrixVideoFlag,
  matrixVideoFlags,
  privacyLevels,
  type PublishDraft,
  SHARED_LINK,
} from './publishDraft.ts';

/**
 * Enforced by the input's `maxLength` alone; building the request only checks that the title is
 * not blank.
 */
const LONGEST_ANCHOR = 30;

/**
 * Position gives the stored mode, index plus one, so the third image choice is mode 3. Reordering
 * the names would change what existing code does for each of them.
 */
const modes = {
  image: { label: '带货方式', choices: ['关联商品', '关联店铺', '一图一品'] },
  traffic: { label: '发布方式', choices: ['发布作品', '保存草稿'] },
  creator: undefined,
} as const;

interface PostFieldsProps {
  draft: PublishDraft;
  /**
   * Takes only the fields that change. Nested records such as `links` and `flags` are replaced
   * whole, so callers must spread the old entries in.
   */
  change: (part: Partial<PublishDraft>) => void;
}

export function PostFields({ draft, change }: PostFieldsProps) {
  const { kind, mode, accounts } = draft;
  const choice = modes[kind];
  // Music is offered for the first account only, and the picker is keyed by its id, so another
  // account starts with an empty search.
  const [firstAccount] = accounts;
  return (
    <div className="grid grid-cols-1 gap-3">
      <LongTextField
        label="作品标题与话题"
        rows={2}
        className="min-h-0"
        value={draft.title}
        // A title has one line, however long it is.
        onChange={({ target }) => change({ title: target.value.replaceAll('\n', ' ') })}
      />
      {choice && (
        <Choice
          label={choice.label}
          choices={choice.choices.map((name, index) => [(index + 1) as 1 | 2 | 3, name])}
          value={mode}
          onChange={(chosen) => change({ mode: chosen })}
        />
      )}
      {kind === 'traffic' && mode === 1 && (
        <Choice
          label="可见性"
          choices={Object.entries(privacyLevels) as [PublishDraft['privacyLevel'], string][]}
          value={draft.privacyLevel}
          onChange={(privacyLevel) => change({ privacyLevel })}
        />
      )}
      {kind === 'image' && mode === 2 && (
        <p className="text-text-secondary">关联当前达人的店铺首页</p>
      )}
      {linkKeysOf(draft).map((key) => (
        <ProductFields key={key} linkKey={key} draft={draft} change={change} />
      ))}
      {kind !== 'image' && <FlagBoxes draft={draft} change={change} />}
      {kind !== 'traffic' && firstAccount && (
        <MusicPicker
          key={firstAccount.authId}
          authId={firstAccount.authId}
          chosen={draft.music}
          onChoose={(music) => change({ music })}
        />
      )}
      <Field label="排期（本地时间，留空即审核后尽快执行）">
        <Input
          type="datetime-local"
          lang="zh-CN"
          max="9999-12-31T23:59"
          value={draft.schedule}
          onChange={({ target }) => change({ schedule: target.value })}
        />
      </Field>
      <Field label="内部备注">
        <Input value={draft.note} onChange={({ target }) => change({ note: target.value })} />
      </Field>
    </div>
  );
}

/**
 * `Value` ties the options to the current value and the callback, so modes stay numbers and
 * privacy levels stay strings.
 */
interface ChoiceProps<Value> {
  label: string;
  choices: readonly (readonly [Value, string])[];
  value: Value;
  onChange: (value: Value) => void;
}

function Choice<Value extends string | number>({
  label,
  choices,
  value,
  onChange,
}: ChoiceProps<Value>) {
  return (
    <fieldset aria-label={label} className="flex flex-wrap items-center gap-x-1">
      <span className="mr-1.5">{label}</span>
      {choices.map(([choice, name]) => (
        <FilterButton key={choice} isPressed={value === choice} onClick={() => onChange(choice)}>
          {name}
        </FilterButton>
      ))}
    </fieldset>
  );
}

function ProductFields({ linkKey, draft, change }: PostFieldsProps & { linkKey: string }) {
  // Falls back to empty strings because a link has no entry until it is first edited, and the
  // inputs need a defined value from the start.
  const link = draft.links[linkKey] ?? { productId: '', title: '' };
  // Copies both levels, so editing the title of one link keeps its product ID and all other links.
  // Entries of images no longer ticked may remain; they are ignored when the request is built.
  const edit = (part: Partial<typeof link>) =>
    change({ links: { ...draft.links, [linkKey]: { ...link, ...part } } });
  // With a link for each image the key is put before the label to tell the rows apart; the shared
  // link needs no such prefix.
  const name = linkKey === SHARED_LINK ? '' : `${linkKey} `;
  return (
    <div className="grid grid-cols-2 gap-2">
      <Field label={`${name}商品 ID`}>
        <Input
          inputMode="numeric"
          value={link.productId}
          onChange={({ target }) => edit({ productId: target.value.trim() })}
        />
      </Field>
      <Field label="商品锚点标题">
        <Input
          maxLength={LONGEST_ANCHOR}
          value={link.title}
          onChange={({ target }) => edit({ title: target.value })}
        />
      </Field>
    </div>
  );
}

/**
 * An untouched flag looks the same as one set to 0, but they differ in the request: unticking
 * writes an explicit 0, while an untouched flag is left out.
 */
function FlagBoxes({ draft, change }: PostFieldsProps) {
  return (
    <div className="grid grid-cols-2 gap-x-3 gap-y-1.5 @md:grid-cols-3">
      {(Object.keys(matrixVideoFlags) as MatrixVideoFlag[]).map((flag) => (
        <Checkbox
          key={flag}
          checked={draft.flags[flag] === 1}
          onChange={({ target }) =>
            change({ flags: { ...draft.flags, [flag]: target.checked ? 1 : 0 } })
          }
        >
          {matrixVideoFlags[flag]}
        </Checkbox>
      ))}
    </div>
  );
}
