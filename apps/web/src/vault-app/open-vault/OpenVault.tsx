/*
 * Draws the unlocked vault from the store of `app`. Each render reads the state, derives a view
 * from its open part, and hands both to the banners, the open place and the dialogs inside the
 * shell. What a person does in the sidebar, the top bar or the palette goes through callbacks to
 * functions such as openPanel and setListFilter. They change the store, and the change comes back
 * here as a new render.
 */
import './open-vault.css'
import { searchDecryptedItems } from '@orvane-tavra/web-core'
import { useEffect } from 'react'
import { flushSync } from 'react-dom'
import { deepLinkQuery } from '../../lib/deep-link.ts'
import type { DisplayPreferences } from '../../lib/display-preferences.ts'
import { type NewItemType, PANELS } from '../../lib/places.ts'
import { usePasswordHealth } from '../../lib/use-password-health.ts'
import { useStore } from '../../lib/use-store.ts'
import { AppShell } from '../../screens/shell/AppShell.tsx'
import { paletteActions } from '../../screens/shell/palette/palette-actions.ts'
import { watchQuestions } from '../agents/watch-questions.ts'
import { type App, updateOpen } from '../app.ts'
import { rememberStoppedRun, tellStoppedRun } from '../items/add-items.ts'
import { closeUnseenEditor, findKeptTexts } from '../items/kept-text.ts'
import { lockVault } from '../lock-vault.ts'
import { runFlow } from '../steps.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { Banners } from './Banners.tsx'
import { Dialogs } from './Dialogs.tsx'
import { OpenPlace } from './OpenPlace.tsx'
import { PANELS_SHOWN } from './panels.tsx'
import { openPanel, search, setListFilter, shareVault } from './selection.ts'
import { useCollectionsOpen } from './use-collections-open.ts'
import { useFocusInPlace } from './use-focus-in-place.ts'
import { dockCounts, vaultView } from './vault-view.ts'

/** Made once for the life of the page, so that a link is followed only once. */
const followDeepLink = deepLinkQuery()

interface OpenVaultProps {
  app: App
  preferences: DisplayPreferences
}

/** The whole open vault: the shell, what is open in it, and what lies over it. */
export function OpenVault({ app, preferences }: OpenVaultProps) {
  const state = useStore(app.state)
  const { open, account } = state
  const view = vaultView(open)
  const { report } = usePasswordHealth(view.listedItems)
  const collections = useCollectionsOpen(preferences.calm)
  // Shared by the profile menu and the palette, so that both lock in the same way and mark the
  // lock as the person's own doing.
  const lock = () => lockVault(app, { user: true })

  // Depends on `app` alone. If it also depended on the state, each change in the store would tell
  // of the stopped run and look for kept texts again.
  useEffect(() => {
    tellStoppedRun(app)
    findKeptTexts(app).catch(() => {}) // fails only when the vault is locked meanwhile
    // Needs a name, since removeEventListener takes away only the very function that was added.
    const remember = () => rememberStoppedRun(app)
    window.addEventListener('pagehide', remember)
    return () => {
      window.removeEventListener('pagehide', remember)
      closeUnseenEditor(app)
    }
  }, [app])
  // What watchQuestions returns becomes the cleanup of the effect, so it has to stay a function or
  // undefined.
  useEffect(() => watchQuestions(app), [app])
  // Runs again for each new list of items. The link goes through openPanel like a click does, so
  // it can't take the place of unsaved work without the question whether to leave.
  useEffect(() => {
    const openItem = (id: string, type?: NewItemType) => openPanel(app, id, type)
    followDeepLink({ ready: true, items: open.items, location, history, openItem })
  }, [app, open.items])

  return (
    <AppShell
      panels={PANELS_SHOWN}
      sidebar={{
        counts: dockCounts(view),
        filter: open.filter,
        selectedId: open.panel,
        collections: view.collections,
        collectionsOpen: collections.isOpen,
        onToggleCollections: collections.toggle,
        // A filter also closes the open panel or item, so that the list can be seen.
        onFilter: (filter) => setListFilter(app, filter),
        onOpen: (id) => openPanel(app, id),
        onShare: () => shareVault(app),
        approvals: open.waitingQuestions,
        shares: open.incomingShares.length,
        prefs: preferences,
      }}
      topbar={{
        query: open.query,
        // Typing here never raises the question whether to leave: search keeps an unsaved panel
        // open and changes only the query.
        onQuery: (query) => search(app, query),
        // While the list is filtered to one type, the new item starts as that type. A filter
        // without a type gives a login.
        onNew: () => openPanel(app, PANELS.newItem, open.filter.type ?? 'login'),
        attentionCount: report?.length ?? 0,
        profile: {
          accountName: account?.email ?? app.api.userId,
          dark: preferences.theme === 'dark',
          onNavigate: (id) => openPanel(app, id),
          onToggleTheme: preferences.toggleTheme,
          onLock: lock,
        },
      }}
      palette={{
        open: open.isPaletteOpen,
        show: () => updateOpen(app, { isPaletteOpen: true }),
        // The focus goes back at once, so that the chosen action can move it afterwards.
        close: () => flushSync(() => updateOpen(app, { isPaletteOpen: false })),
        items: view.userItems,
        search: searchDecryptedItems,
        onOpenItem: (id) => openPanel(app, id),
        actions: paletteActions({
          isDark: preferences.theme === 'dark',
          isCalm: preferences.calm,
          openPanel: (id, type) => openPanel(app, id, type),
          setListFilter: (filter) => setListFilter(app, filter),
          toggleTheme: preferences.toggleTheme,
          toggleCalm: preferences.toggleCalm,
          // The palette wants no promise back, so `void` drops it and the sync goes on by itself.
          syncNow: () => void runFlow(app, () => refreshVault(app)),
          lockVault: lock,
        }),
      }}
      toast={open.toast}
    >
      <div className="vault-content" {...useFocusInPlace()}>
        <Banners app={app} state={state} />
        <OpenPlace app={app} state={state} view={view} preferences={preferences} />
        <Dialogs app={app} state={state} />
      </div>
    </AppShell>
  )
}
