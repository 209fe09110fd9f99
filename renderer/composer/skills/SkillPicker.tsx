/*
 * Lets the user choose a skill for the message from a searchable menu, which shares its place with
 * the tool switches when the agent has any. `useSkillSources` supplies the items, the query
 * narrows them, and a click turns the chosen item into a `ComposerSelection` that goes to
 * `onSelect` before the menu closes. A deferred item has its text fetched first, so a choice may
 * end in an error line instead of a selection.
 */
import { Settings2 } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useNavigate } from 'react-router';
import { SkillIcon } from '../../settings/icons/OrvaneFeatureIcon.tsx';
import { classes } from '../../shell/classes.ts';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { PickItem } from '../PickList.tsx';
import { Picker } from '../pickers/Picker.tsx';
import type { ComposerSelection } from '../sending/selections.ts';
import { PromptSkillImport } from './PromptSkillImport.tsx';
import { matchesSkillQuery, type SkillItem, toSelection, useSkillSources } from './skillSources.ts';

interface SkillPickerProps {
  workingDir: string;
  close: () => void;
  onSelect: (selection: ComposerSelection) => void;
  /** The switches of the agent's tools, on a page of their own. */
  tools?: ReactNode;
  /** The agent has no tools, so the texts themselves go into the message. */
  inlineSources: boolean;
}

const pages = ['可用技能', '工具开关'] as const;

export function SkillPicker({ tools, ...rest }: SkillPickerProps) {
  // Only the chosen page is mounted, so switching to the tools drops the state of `SkillList`,
  // including a typed query.
  const [page, setPage] = useState<(typeof pages)[number]>('可用技能');
  if (!tools) return <SkillList {...rest} />;
  return (
    <>
      <div className="mb-1 flex gap-0.5 rounded-md bg-background-tertiary p-0.5 text-xs">
        {pages.map((name) => (
          <button
            key={name}
            type="button"
            aria-pressed={name === page}
            onClick={() => setPage(name)}
            className={classes(
              'h-6 flex-1 rounded-sm text-text-secondary hover:text-text-primary',
              'aria-pressed:bg-background-primary aria-pressed:text-text-primary aria-pressed:shadow-sm',
            )}
          >
            {name}
          </button>
        ))}
      </div>
      {page === '可用技能' ? <SkillList {...rest} /> : tools}
    </>
  );
}

function SkillList({ workingDir, close, onSelect, inlineSources }: SkillPickerProps) {
  const navigate = useNavigate();
  const [query, setQuery] = useState('');
  // `resolve` reports its failures through `error`, which the status line shows. `local.owner` is
  // compared with the empty string below, so an undefined owner brings up no request to sign in.
  const { items, local, pending, error, resolve } = useSkillSources({
    workingDir,
    inline: inlineSources,
  });
  // `matchesSkillQuery` lowers the case of the item's text but not of the query, hence the
  // preparation here. An empty query matches every item.
  const wanted = query.trim().toLowerCase();
  const shown = items.filter((item) => matchesSkillQuery(item, wanted));

  async function pick(item: SkillItem): Promise<void> {
    const selection = item.deferred ? await resolve(item) : item;
    // Fetching failed: the menu stays open, so that the user can read the error and choose again.
    if (!selection) return;
    onSelect(toSelection(selection));
    close();
  }

  const isEmpty = shown.length === 0;
  // Loading comes before the other two, because an empty list proves nothing until both the agent
  // and the market have answered.
  const nothing = pending ? '正在加载技能…' : wanted ? '没有匹配的技能' : '暂无可用技能';
  return (
    <Picker
      label="技能"
      search={{ label: '搜索技能', query, change: setQuery }}
      status={[isEmpty && nothing, error].filter(Boolean).join(' ')}
      footer={
        <>
          <PromptSkillImport inMenu owner={local.owner} />
          {local.owner === '' && (
            <p className="px-2 py-1 text-xs text-text-tertiary">请登录后添加本机技能。</p>
          )}
          <ErrorLine text={local.error} />
          <PickItem
            onClick={() => {
              close();
              void navigate('/skills');
            }}
          >
            <Settings2 aria-hidden />
            管理技能
          </PickItem>
        </>
      }
    >
      {shown.map((item) => (
        <li key={item.id}>
          <PickItem
            disabled={!item.selectable}
            title={
              item.selectable ? item.description : '技能正文过长或不可用，请在普通对话中使用。'
            }
            onClick={() => void pick(item)}
          >
            <SkillIcon name={item.name} />
            <span className="flex-1 truncate">{item.title}</span>
            <small className="shrink-0 text-xs text-text-tertiary">
              {item.selectable ? item.origin : '仅普通对话'}
            </small>
          </PickItem>
        </li>
      ))}
    </Picker>
  );
}
