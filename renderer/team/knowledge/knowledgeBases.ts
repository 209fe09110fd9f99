import { listScopedEnterpriseTeams, type TeamScope } from '../teamScope.ts';
import type { KnowledgeBaseRef } from './knowledgeBindings.ts';

/** Every project of the enterprises that the account can see, by a name that tells whose it is. */
export async function listKnowledgeBases(scope: TeamScope): Promise<readonly KnowledgeBaseRef[]> {
  const teams = await listScopedEnterpriseTeams(scope);
  return teams.flatMap((team) =>
    team.projects.map(({ id, name }) => ({ id, name: `${team.name} / ${name}` })),
  );
}
