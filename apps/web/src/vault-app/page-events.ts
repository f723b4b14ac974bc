/** What reaches the web vault from outside its screens: shortcuts, and the desktop's requests. */
import { PANELS } from '../lib/places.ts'
import { endServerSession } from './account/signed-in-session.ts'
import { type App, updateOpen } from './app.ts'
import { lockVault } from './lock-vault.ts'
import { openPanel } from './open-vault/selection.ts'

const ITEM_LINK = /^\/item\/([\w-]{1,128})$/

/** Returns a function that stops listening and locks the session. */
export function listenToPage(app: App): () => void {
  const { desktop } = app
  const stops = [
    listenToShortcuts(app),
    lockWhenLeft(app),
    // The desktop counts the vault as locked as soon as this callback returns.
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

/**
 * Browsers may keep a page that was left, and show it again on Back. Nobody must find the vault open there. Any other page
 * forgets its session, which would stay in the list of devices for a month. What was copied in it can still be pasted.
 * Of the sign-outs at a reload, Chromium loses some on their way through the service worker.
 */
function lockWhenLeft(app: App): () => void {
  const onPageHide = ({ persisted }: PageTransitionEvent) =>
    persisted ? lockVault(app) : endServerSession(app, app.api.token)
  window.addEventListener('pagehide', onPageHide)
  return () => window.removeEventListener('pagehide', onPageHide)
}

function openNewItem(app: App) {
  openPanel(app, PANELS.newItem, app.state.get().open.filter.type ?? 'login')
}

/** Opens the palette only in the open vault. Otherwise it would be open after the next sign-in. */
function togglePalette(app: App) {
  const { place, open } = app.state.get()
  updateOpen(app, { isPaletteOpen: place.view === 'unlocked' && !open.isPaletteOpen })
}

function openLinkedItem(app: App, url: string) {
  const itemId = ITEM_LINK.exec(URL.parse(url)?.pathname ?? '')?.[1]
  if (itemId) openPanel(app, itemId)
}
