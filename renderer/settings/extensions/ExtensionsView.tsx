/*
 * Draws the settings page with two tabs, one for installed extensions and one for the skill
 * market, and opens the dialogs that add or edit an extension. The keys of extensions without
 * their program are read here and handed to both the browser controllers and the list, so the two
 * agree. Changes run through the functions of extensionChanges with the store from useConfig,
 * whose list then feeds the cards again. An install link arrives as view options and is handled
 * apart from the page's own dialog state.
 */
import { Plus } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import type { ConfiguredExtension } from '../../agent/extensions/extensions.ts';
import { extensionConfig } from '../../agent/records/extensions.ts';
import { z } from '../../agent/records/zod.ts';
import type { ViewState } from '../../agent/views.ts';
import { addExtensionAsDefault } from '../../shell/config/extensionSwitches.ts';
import { useConfig } from '../../shell/config/ConfigContext.tsx';
import { SearchView } from '../../shell/find/SearchView.tsx';
import { defineMessages, useIntl } from '../../shell/i18n.ts';
import { Button } from '../../shell/ui/Button.tsx';
import { PageLayout } from '../../shell/ui/PageLayout.tsx';
import { ScrollArea } from '../../shell/ui/ScrollArea.tsx';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../shell/ui/Tabs.tsx';
import { SkillMarket } from '../skills/SkillMarket.tsx';
import { BrowserControllers } from './browsers/BrowserControllers.tsx';
import { highlightExtension } from './extensionCards.ts';
import { deleteExtension, toggleExtension, updateExtension } from './extensionChanges.ts';
import { ExtensionList } from './ExtensionList.tsx';
import {
  createEmptyExtensionForm,
  type ExtensionFormData,
  extensionConfigToForm,
  formToExtensionConfig,
} from './form/extensionForm.ts';
import { ExtensionModal } from './form/ExtensionModal.tsx';
import { useMissingKeys } from './useMissingKeys.tsx';

const messages = defineMessages({
  addCustomExtension: {
    id: 'extensionsView.addCustomExtension',
    defaultMessage: 'Add custom extension',
  },
  searchPlaceholder: {
    id: 'extensionsView.searchPlaceholder',
    defaultMessage: 'Search extensions...',
  },
  addExtension: { id: 'extensionsView.addExtension', defaultMessage: 'Add Extension' },
  updateExtension: { id: 'extensionsSection.updateExtension', defaultMessage: 'Update Extension' },
  saveChanges: { id: 'extensionsSection.saveChanges', defaultMessage: 'Save Changes' },
});

/**
 * Serves both the button on the page, with an empty form, and an install link, with a form filled
 * from the link.
 */
function AddDialog({
  initialData,
  onClose,
}: {
  initialData: ExtensionFormData;
  onClose: () => void;
}) {
  const { formatMessage } = useIntl();
  const { addExtension } = useConfig();
  // The returned promise goes to the modal. When adding fails, it rejects and the highlight below
  // is not reached.
  const add = async (form: ExtensionFormData) => {
    const config = formToExtensionConfig(form);
    await addExtensionAsDefault({ addToConfig: addExtension, extensionConfig: config });
    // Comes after the write, because the card has to be in the list before it can be found;
    // highlightExtension itself waits a little for the drawing.
    highlightExtension(config.name);
  };
  return (
    <ExtensionModal
      modalType="add"
      title={formatMessage(messages.addCustomExtension)}
      submitLabel={formatMessage(messages.addExtension)}
      initialData={initialData}
      onSubmit={add}
      onClose={onClose}
    />
  );
}

/**
 * Hands the extension as it was on opening to updateExtension, which needs the old name, switch
 * position and secrets to see what changed.
 */
function EditDialog({
  extension,
  onClose,
}: {
  extension: ConfiguredExtension;
  onClose: () => void;
}) {
  const { formatMessage } = useIntl();
  const store = useConfig();
  // Saving returns its promise to the modal, while deleting is not awaited: deleteExtension
  // catches its own failure and shows it as a toast.
  return (
    <ExtensionModal
      modalType="edit"
      title={formatMessage(messages.updateExtension)}
      submitLabel={formatMessage(messages.saveChanges)}
      initialData={extensionConfigToForm(extension)}
      onSubmit={(form) => updateExtension(store, extension, formToExtensionConfig(form))}
      onDelete={() => void deleteExtension(store, extension)}
      onClose={onClose}
    />
  );
}

/**
 * Describes the view options of an install link. The flag may be absent: a link with just
 * deepLinkConfig gets showEnvVars false, and so highlights a card without asking for anything.
 */
const linkOptions = z.object({
  deepLinkConfig: extensionConfig.and(z.object({ installation_notes: z.string().optional() })),
  showEnvVars: z.boolean().default(false),
});

/** Where an install link ends: it asks for the values that are missing, or shows the new card. */
function LinkArrival({ viewOptions }: { viewOptions: ViewState }) {
  // The key differs for each navigation. Used as the key of the dialog, it makes a second link
  // start with a fresh form and not with what was typed for the first.
  const { key, pathname } = useLocation();
  const navigate = useNavigate();
  // Options that do not fit the schema give undefined and not an error, so an ordinary visit to
  // the page passes through here unnoticed. Parsing builds a new object each time; without the
  // memo the effect below would run after every render and scroll to the card again.
  const link = useMemo(() => linkOptions.safeParse(viewOptions).data, [viewOptions]);
  useEffect(() => {
    // A link that still asks for values is left out here, since its card is highlighted by
    // AddDialog after the user has submitted the form.
    if (link && !link.showEnvVars) highlightExtension(link.deepLinkConfig.name);
  }, [link]);
  if (!link?.showEnvVars) return null;
  return (
    <AddDialog
      key={key}
      initialData={extensionConfigToForm(link.deepLinkConfig)}
      // Neither going back nor a reload may ask again.
      onClose={() => void navigate(pathname, { replace: true })}
    />
  );
}

/** The extensions that new chats can use. */
export function ExtensionsView({ viewOptions }: { viewOptions: ViewState }) {
  const { formatMessage } = useIntl();
  const store = useConfig();
  const missingKeys = useMissingKeys();
  // Selects the one panel that is drawn. The scroll area takes the tab as its key, so each tab
  // starts at the top and does not inherit the scroll position of the other.
  const [tab, setTab] = useState<'installed' | 'market'>('installed');
  const [searchTerm, setSearchTerm] = useState('');
  // Undefined means no dialog, 'add' an empty form, and an extension the form to edit it. A single
  // state keeps adding and editing from being open together.
  const [dialog, setDialog] = useState<'add' | ConfiguredExtension>();
  const closeDialog = () => setDialog(undefined);

  // The list and the browser controllers both sit inside the search view, but the term goes to the
  // list alone, so the controllers stay in sight whatever is typed. The add button appears with
  // the installed tab only.
  return (
    <PageLayout>
      <Tabs value={tab} onValueChange={setTab} className="flex min-h-0 flex-1 flex-col">
        <header className="grid justify-items-start gap-3 px-6 pt-4 pb-3">
          <h1 className="text-heading-lg font-semibold">技能与连接器</h1>
          <TabsList aria-label="扩展视图">
            <TabsTrigger value="installed">已安装</TabsTrigger>
            <TabsTrigger value="market">技能市场</TabsTrigger>
          </TabsList>
          {tab === 'installed' && (
            <Button size="sm" onClick={() => setDialog('add')}>
              <Plus aria-hidden />
              {formatMessage(messages.addCustomExtension)}
            </Button>
          )}
        </header>
        <TabsContent value={tab} tabIndex={-1} className="min-h-0 flex-1">
          <ScrollArea key={tab} className="h-full" paddingX={6}>
            {tab === 'market' ? (
              <div className="pb-8">
                <SkillMarket />
              </div>
            ) : (
              <SearchView
                className="pt-2 pb-8"
                placeholder={formatMessage(messages.searchPlaceholder)}
                showCaseSensitive={false}
                onSearch={setSearchTerm}
              >
                <div className="grid gap-3">
                  <BrowserControllers missingKeys={missingKeys} />
                  <ExtensionList
                    extensions={store.extensionsList}
                    missingKeys={missingKeys}
                    searchTerm={searchTerm}
                    onToggle={(extension) => toggleExtension(store, extension, missingKeys)}
                    onConfigure={setDialog}
                  />
                </div>
              </SearchView>
            )}
          </ScrollArea>
        </TabsContent>
      </Tabs>
      {dialog === 'add' ? (
        <AddDialog initialData={createEmptyExtensionForm()} onClose={closeDialog} />
      ) : (
        dialog && <EditDialog extension={dialog} onClose={closeDialog} />
      )}
      <LinkArrival viewOptions={viewOptions} />
    </PageLayout>
  );
}
