/*
 * Lays out the skills page as two tabs under one header: what is installed, and the market.
 * `SkillsView` holds just the chosen tab and mounts the matching half, so the other half is
 * unmounted and loses its own state on a switch. `InstalledSkills` stacks the sections of the
 * first tab and hands the missing keys to the two that take them.
 */
import { useState } from 'react';
import { LocalPromptSkillsManager } from '../../composer/skills/LocalPromptSkillsManager.tsx';
import { SorvelConnectorCard } from '../../channels/sorvel/SorvelConnectorCard.tsx';
import { findShortcutLabel } from '../../shell/texts/formats.ts';
import { useIntl } from '../../shell/i18n.ts';
import { PageLayout } from '../../shell/ui/PageLayout.tsx';
import { ScrollArea } from '../../shell/ui/ScrollArea.tsx';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../shell/ui/Tabs.tsx';
import { BrowserControllers } from '../extensions/browsers/BrowserControllers.tsx';
import { useMissingKeys } from '../extensions/useMissingKeys.tsx';
import { ExtensionSwitches } from './ExtensionSwitches.tsx';
import { SkillDocuments } from './SkillDocuments.tsx';
import { SkillMarket } from './SkillMarket.tsx';
import { skillsMessages as texts } from './skillsMessages.ts';

/** What the agent can use in new chats, and what the market adds to it. */
export function SkillsView() {
  const { formatMessage } = useIntl();
  const [tab, setTab] = useState<'installed' | 'market'>('installed');
  // One panel serves both tabs, as its `value` follows `tab`. The `key` on `ScrollArea` gives each
  // tab a fresh scroll container, so the market doesn't open at the offset where the installed
  // list was left.
  return (
    <PageLayout>
      <Tabs value={tab} onValueChange={setTab} className="flex min-h-0 flex-1 flex-col">
        <header className="grid justify-items-start gap-1 px-6 pt-4 pb-1.5">
          <h1 className="text-heading-lg font-semibold">{formatMessage(texts.skillsTitle)}</h1>
          <p className="text-sm text-text-secondary">
            {formatMessage(texts.skillsDescription, { shortcut: findShortcutLabel() })}
          </p>
          <TabsList aria-label="技能视图" className="mt-2">
            <TabsTrigger value="installed">已安装</TabsTrigger>
            <TabsTrigger value="market">技能市场</TabsTrigger>
          </TabsList>
        </header>
        <TabsContent value={tab} className="min-h-0 flex-1" tabIndex={-1}>
          <ScrollArea key={tab} className="h-full" paddingX={6}>
            <div className="pt-1.5 pb-8">
              {tab === 'market' ? <SkillMarket /> : <InstalledSkills />}
            </div>
          </ScrollArea>
        </TabsContent>
      </Tabs>
    </PageLayout>
  );
}

function InstalledSkills() {
  // Read once here, so that the browser controllers and the extension switches judge by the same
  // keys.
  const missingKeys = useMissingKeys();
  return (
    <div className="grid gap-8">
      <LocalPromptSkillsManager />
      <BrowserControllers missingKeys={missingKeys} />
      <SorvelConnectorCard />
      <ExtensionSwitches missingKeys={missingKeys} />
      <SkillDocuments />
    </div>
  );
}
