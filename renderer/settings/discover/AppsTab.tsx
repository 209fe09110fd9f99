/*
 * Trims the query and puts it in lower case once for all three lists, so ' Mail ' reaches them as
 * 'mail'.
 */
import { BuiltInApps } from './BuiltInApps.tsx';
import { LocalApps } from './LocalApps.tsx';
import { OnlineApps } from './OnlineApps.tsx';

export function AppsTab({ query }: { query: string }) {
  const wanted = query.trim().toLocaleLowerCase();
  return (
    <div className="grid gap-8">
      <BuiltInApps query={wanted} />
      <OnlineApps query={wanted} />
      <LocalApps query={wanted} />
    </div>
  );
}
