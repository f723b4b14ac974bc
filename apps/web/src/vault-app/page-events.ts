/** What reaches the web vault from outside its screens: shortcuts, and the desktop's requests. */
import { PANELS } from '../lib/places.ts'
import { type App, updateOpen } from './app.ts'
import { lockVault } from './flows/lock-vault.ts'
import { openPanel } from './selection.ts'

const ITEM_LINK = /^\/item\/([\w-]{1,128})$/

/** Answers the function that ends it all, and leaves no key behind. */
export function listenToPage(app: App): () => void {
  const { desktop } = app
  const stops = [
    listenToShortcuts(app),
    lockWhenLeft(app),
    // The desktop takes the return for the vault being locked.
    desktop?.onLock(() => lockVault(app)),
    desktop?.onNewItem(() => openNewItem(app)),
    desktop?.onDeepLink((url) => openLinkedItem(app, url)),
  ]
  return () => {
    for (const stop of stops) stop?.()
    app.unlocked?.session.lock()
  }
}

function listenToShortcuts(app: App): () => void {
  const actions = new Map([
    ['n', () => openNewItem(app)],
    ['k', () => togglePalette(app)],
    ['l', () => lockVault(app, { user: true })],
  ])

  function onKeyDown(event: KeyboardEvent) {
    const action = event.metaKey || event.ctrlKey ? actions.get(event.key.toLowerCase()) : undefined
    if (!action) return
    event.preventDefault()
    action()
  }
  window.addEventListener('keydown', onKeyDown)
  return () => window.removeEventListener('keydown', onKeyDown)
}

/** Browsers keep a page that was left, as it was, for their Back button. Nobody must find the vault open there. */
function lockWhenLeft(app: App): () => void {
  const onPageHide = ({ persisted }: PageTransitionEvent) => persisted && lockVault(app)
  window.addEventListener('pagehide', onPageHide)
  return () => window.removeEventListener('pagehide', onPageHide)
}

function openNewItem(app: App) {
  openPanel(app, PANELS.newItem, app.state.get().open.filter.type ?? 'login')
}

/** The palette belongs to the open vault: it must not wait there for whoever signs in next. */
function togglePalette(app: App) {
  const { place, open } = app.state.get()
  updateOpen(app, { isPaletteOpen: place.view === 'unlocked' && !open.isPaletteOpen })
}

function openLinkedItem(app: App, url: string) {
  const itemId = ITEM_LINK.exec(URL.parse(url)?.pathname ?? '')?.[1]
  if (itemId) openPanel(app, itemId)
}
