/*
 * Draws the panel in which a user picks a member's bound project, searches it and quotes the
 * findings into the chat. A `ProjectSearch` holds all the state: the component renders from its
 * store and hands choices, typing and submits back to it. Projects are loaded on mount and again
 * whenever the stored team directory changes.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { useStore } from '../../lib/store.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { ErrorLine } from '../../shell/ui/ErrorLine.tsx';
import { Field } from '../../shell/ui/Field.tsx';
import { Form } from '../../shell/ui/Form.tsx';
import { Input } from '../../shell/ui/Input.tsx';
import { Select } from '../../shell/ui/Select.tsx';
import { Spinner } from '../../shell/ui/Spinner.tsx';
import { teamDirectoryKey } from '../teamRoster.ts';
import { subscribeTeamScope, type TeamScope } from '../teamScope.ts';
import { ProjectSearch } from './projectSearch.ts';

interface ProjectSearchBoxProps {
  /** Another scope or team needs a new box. */
  scope: TeamScope;
  teamId: string;
  /**
   * While this is undefined the findings can still be read, but the button that quotes them is
   * disabled.
   */
  quote: ((text: string) => void) | undefined;
}

/** Searches what the members of a chat's team know from their projects, and quotes it. */
export function ProjectSearchBox({ scope, teamId, quote }: ProjectSearchBoxProps) {
  // The initialiser runs only on the first render, so later changes of `scope` or `teamId` don't
  // reach this search.
  const [search] = useState(() => new ProjectSearch(scope, teamId));
  const { options, chosen, query, result, error, isBusy } = useStore(search.state);
  // The snapshot is the raw stored string. Strings compare by value, so a notification that leaves
  // the directory unchanged causes no reload.
  const roster = useSyncExternalStore(subscribeTeamScope, () =>
    localStorage.getItem(teamDirectoryKey(scope)),
  );
  // `roster` isn't read here; as a dependency it makes a changed directory load the projects
  // again. `void` keeps the promise from being returned, as React would take it for a cleanup
  // function.
  useEffect(() => void search.load(), [search, roster]);

  // Loading empties the options, so the form disappears until the projects are there, whereas a
  // search keeps it in place but disabled. The hint about missing bindings waits until nothing is
  // running and no error is shown, since an empty list proves nothing before that.
  return (
    <section aria-labelledby="team-projects" className="grid gap-2.5">
      <h3 id="team-projects" className="font-semibold">
        企业项目资料
      </h3>
      {options.length > 0 && (
        <Form className="grid gap-2.5" onSubmit={() => void search.search()}>
          <Field label="岗位绑定项目">
            <Select
              value={chosen}
              disabled={isBusy}
              className="h-8 text-sm"
              options={options.map(({ member, label }) => ({
                value: member.id,
                label: `${member.name} · ${label}`,
              }))}
              onValueChange={search.choose}
            />
          </Field>
          <Field label="检索企业项目">
            <Input
              placeholder="输入检索词"
              maxLength={500}
              value={query}
              disabled={isBusy}
              className="h-8 text-sm"
              onChange={({ target }) => search.type(target.value)}
            />
          </Field>
          <Button
            type="submit"
            size="sm"
            variant="outline"
            className="justify-self-start"
            disabled={isBusy || query.trim() === ''}
          >
            检索资料
          </Button>
        </Form>
      )}
      {isBusy && (
        <output className="flex items-center gap-2 text-text-secondary">
          <Spinner />
          正在读取项目…
        </output>
      )}
      <ErrorLine text={error} />
      {!isBusy && !error && options.length === 0 && (
        <p className="text-pretty text-text-secondary">
          本团队还没有绑定项目，请在「管理成员」为岗位选择企业项目。
        </p>
      )}
      {result && (
        <>
          <pre className="max-h-72 overflow-y-auto rounded-md border bg-background-secondary p-3 font-sans text-sm wrap-anywhere whitespace-pre-wrap">
            {result}
          </pre>
          <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
            <Button size="sm" disabled={!quote} onClick={() => quote?.(result)}>
              引用到输入框
            </Button>
            <span className="text-xs text-text-secondary">
              发送后，这些片段会交给当前会话的模型。
            </span>
          </div>
        </>
      )}
    </section>
  );
}
