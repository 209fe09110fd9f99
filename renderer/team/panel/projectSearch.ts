/*
 * Finds the enterprise projects bound to a team's hired members and searches the chosen one for
 * text to quote. `load` fills the options and picks the first, `choose` and `type` set what to
 * look for, and `search` checks the binding again before it asks. Both requests pass through
 * `#run`, which publishes progress, result or error in one store, so views only need to read
 * `state`.
 */
import { coreErrorText } from '../../agent/bridge.ts';
import { latestOnly } from '../../lib/latestOnly.ts';
import { createStore } from '../../lib/store.ts';
import { expertTeams, type TeamMember } from '../expertTeams.ts';
import { buildEnterpriseKnowledgeReference } from '../knowledge/knowledgeReference.ts';
import { hiredTeamMembers, readTeamDirectory } from '../teamRoster.ts';
import { listScopedEnterpriseTeams, scopedWorkbenchRequest, type TeamScope } from '../teamScope.ts';

/** A member of the team with the enterprise project that it draws its knowledge from. */
export interface BoundProject {
  readonly member: TeamMember;
  readonly projectId: string;
  /** The enterprise's name and the project's. */
  readonly label: string;
}

interface ProjectSearchState {
  readonly options: readonly BoundProject[];
  /** The id of the project's member: two members may share a project. */
  readonly chosen: string;
  readonly query: string;
  /** What was found, as a text to quote. */
  readonly result: string;
  readonly error: string;
  readonly isBusy: boolean;
}

async function listBoundProjects(
  scope: TeamScope,
  teamId: string,
): Promise<readonly BoundProject[]> {
  const { hired, projects } = readTeamDirectory(scope);
  const lead = expertTeams.find(({ id }) => id === teamId)?.members[0];
  // The lead goes in front, so a lead with a bound project becomes the choice that `load` makes.
  const people = [...(lead ? [lead] : []), ...hiredTeamMembers(scope, teamId)];
  // A binding alone isn't enough: the member must also be hired, and an empty project id counts as
  // none.
  const bound = people.filter(({ id }) => hired.includes(id) && projects[id]);
  if (bound.length === 0) return [];
  const enterprises = await listScopedEnterpriseTeams(scope);
  // Rejects as a whole if one bound project is in none of the enterprises, so a single missing
  // project leaves no options at all.
  return bound.map((member) => {
    const projectId = projects[member.id]!;
    for (const { name, projects: own } of enterprises) {
      const project = own.find(({ id }) => id === projectId);
      if (project) return { member, projectId, label: `${name} / ${project.name}` };
    }
    throw new Error(`${member.name}的项目当前不可用，请检查空间、项目绑定和成员权限。`);
  });
}

/** Looks into the enterprise projects that the members of a team are bound to. */
export class ProjectSearch {
  /**
   * Busy from the start, so that before the first `load` a view shows reading rather than a team
   * without projects.
   */
  readonly state = createStore<ProjectSearchState>({
    options: [],
    chosen: '',
    query: '',
    result: '',
    error: '',
    isBusy: true,
  });
  readonly #scope: TeamScope;
  readonly #teamId: string;
  readonly #ask = latestOnly();

  constructor(scope: TeamScope, teamId: string) {
    this.#scope = scope;
    this.#teamId = teamId;
  }

  #change(part: Partial<ProjectSearchState>): void {
    this.state.set({ ...this.state.get(), ...part });
  }

  /** Shows what `work` answers or why it failed, unless something newer was begun meanwhile. */
  async #run(work: () => Promise<Partial<ProjectSearchState>>): Promise<void> {
    // Taken before the work starts. If a reload begins during a search, the search's late outcome
    // is dropped and `isBusy` stays true until the reload ends.
    const isLatest = this.#ask();
    this.#change({ result: '', error: '', isBusy: true });
    // A failure becomes an ordinary outcome with an error text, so callers may ignore the promise
    // without leaving a rejection unhandled.
    const outcome = await work().catch((error: unknown) => ({
      error: coreErrorText(error) || '暂时无法读取，请重试。',
    }));
    if (isLatest()) this.#change({ ...outcome, isBusy: false });
  }

  load(): Promise<void> {
    // Emptied up front, because a failed load sets only `error` and would otherwise leave the old
    // options standing.
    this.#change({ options: [] });
    return this.#run(async () => {
      const options = await listBoundProjects(this.#scope, this.#teamId);
      return { options, chosen: options[0]?.member.id ?? '' };
    });
  }

  /**
   * Arrow fields keep `this` when passed on as bare callbacks. Both clear the result, which
   * belongs to the earlier member or query.
   */
  readonly choose = (memberId: string): void => this.#change({ chosen: memberId, result: '' });
  readonly type = (query: string): void => this.#change({ query, result: '' });

  search(): Promise<void> {
    const { options, chosen, query } = this.state.get();
    const wanted = options.find(({ member }) => member.id === chosen);
    return this.#run(async () => {
      // Reads the bindings afresh, since they may have changed after loading. Member and project
      // must both still match: a member moved from `p1` to `p2` ends in the error below, before
      // any search is sent.
      const current = await listBoundProjects(this.#scope, this.#teamId);
      const isSame = (option: BoundProject) =>
        option.member.id === chosen && option.projectId === wanted?.projectId;
      if (!wanted || !current.some(isSame)) throw new Error('项目绑定已变化。');
      // Fixes the scope and the `enterprise` area, so the builder of the reference supplies just
      // the operation and its parameters.
      const request = (operation: string, parameters: object) =>
        scopedWorkbenchRequest(this.#scope, 'enterprise', operation, parameters);
      return {
        result: await buildEnterpriseKnowledgeReference(request, wanted.projectId, query),
      };
    });
  }
}
