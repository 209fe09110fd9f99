import type { SorvelProjectPage } from '../../../shared/account.ts';

/** A page of the projects on the connected site. */
export async function listSorvelProjects(
  _owner: string,
  _query: unknown,
  _isActive: () => boolean = () => true,
): Promise<SorvelProjectPage> {
  throw new Error('Sorvel项目还不能读取。');
}
