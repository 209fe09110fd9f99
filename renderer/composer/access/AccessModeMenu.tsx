/*
 * Draws the button that names the current access mode and the menu that changes it. It keeps no
 * state: the policy and the flags come from the owner, and a click only reports the mode of its
 * row. The plain review mode has no row, so it shows as a menu with nothing checked. While the
 * agent may only answer, the button names that instead and does not open.
 */
import { ChevronDown } from 'lucide-react';
import type { ComposerAccessPolicy } from '../../agent/decisions/accessMode.ts';
import type { SessionMode } from '../../agent/session/sessions.ts';
import { classes } from '../../shell/classes.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuGroup,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../shell/ui/DropdownMenu.tsx';
import { Switch } from '../../shell/ui/Switch.tsx';
import { chosenAccessModes, describeAccessMode } from './accessModes.ts';
import { pickClass } from '../../shell/ui/pickClass.ts';

const scopeHints = {
  session: '当前选择仅用于本次会话',
  project: '本项目的所有会话将沿用所选权限',
  account: '无项目的新会话将沿用所选权限',
};

/**
 * `isLocked` blocks the rows, while `isSwitching` replaces the name on the button with the
 * progress. An owner that is switching sets both, so that no second choice can be made meanwhile.
 */
interface AccessModeMenuProps {
  policy: ComposerAccessPolicy;
  isLocked: boolean;
  isSwitching: boolean;
  /** A stopped turn still ends; the choice holds from the next one on. */
  isCancelling: boolean;
  /** For which sessions a choice holds. */
  scope: keyof typeof scopeHints;
  /**
   * Gets the mode of the clicked row even when that row is already checked; the owner decides that
   * this turns it off.
   */
  toggle: (mode: SessionMode) => void;
}

/** Shows how the agent asks before it acts, and changes it. */
export function AccessModeMenu({
  policy: { ask, approval },
  isLocked,
  isSwitching,
  isCancelling,
  scope,
  toggle,
}: AccessModeMenuProps) {
  // An approval without a row, such as `approve`, falls back to the description of the review
  // mode.
  const current = describeAccessMode(approval);
  const name = ask ? '仅问答' : current.label;
  // The first reason that applies wins: answering only, then the lock, then the project. The other
  // two scopes show the hint of the mode itself.
  const hint = ask
    ? '仅问答不调用扩展'
    : isLocked
      ? '请先停止当前任务，再切换审核规则'
      : scope === 'project'
        ? '本项目的会话沿用此权限'
        : current.hint;
  // Seen only while `isSwitching` holds; a turn that is being stopped does not change the button
  // by itself.
  const progress = isCancelling ? '停止后切换…' : '切换中…';
  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        aria-label={name}
        title={hint}
        // The menu has the focus while its own choice is applied, and would lose it.
        disabled={(isLocked && !isSwitching) || ask}
        className={classes(pickClass, 'shrink-0')}
      >
        <current.icon
          aria-hidden
          strokeWidth={2}
          className={classes('size-3.5 shrink-0', current.id === 'auto' && 'text-text-warning')}
        />
        <span className="truncate @max-xs:hidden">{isSwitching ? progress : name}</span>
        {!ask && <ChevronDown aria-hidden strokeWidth={2} className="size-3 shrink-0" />}
      </DropdownMenuTrigger>
      <DropdownMenuContent side="top" align="start" className="w-[210px]">
        <DropdownMenuGroup>
          <DropdownMenuLabel className="text-pretty">
            {isCancelling ? '正在停止，所选规则从下一轮生效' : scopeHints[scope]}
          </DropdownMenuLabel>
          <DropdownMenuSeparator />
          {chosenAccessModes.map((row) => (
            <DropdownMenuItem
              key={row.id}
              role="menuitemcheckbox"
              aria-checked={approval === row.id}
              title={row.hint}
              disabled={isLocked || ask}
              onClick={() => toggle(row.id)}
            >
              <row.icon aria-hidden />
              <span className="flex-1">{row.label}</span>
              <Switch
                aria-hidden
                tabIndex={-1}
                checked={approval === row.id}
                className="pointer-events-none"
              />
            </DropdownMenuItem>
          ))}
        </DropdownMenuGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
