import { APP_ORIGIN } from '../app-scheme/app-url.ts'
import type { DesktopRuntime, DesktopWindow } from '../runtime/desktop-runtime.ts'

const FIRST_PAGE = `${APP_ORIGIN}/index.html`
const ONE_MINUTE_MS = 60_000

interface VaultPageOptions {
  window: DesktopWindow
  dialog: DesktopRuntime['dialog']
  focus: () => void
  isQuitting: () => boolean
}

/**
 * Loads the vault into its window, and again when the page's process has gone: it has crashed, or has been ended since it
 * didn't lock. If it soon goes again, the person decides when to load the next one.
 */
export function loadVaultPage({ window, dialog, focus, isQuitting }: VaultPageOptions): void {
  let lastEndAtMs = 0

  window.webContents.on('render-process-gone', () => {
    if (isQuitting()) return
    const isSecondEnd = Date.now() - lastEndAtMs < ONE_MINUTE_MS
    lastEndAtMs = Date.now()
    if (isSecondEnd) void offerToLoad()
    // Not within the event: the runtime is still busy with the process that has gone.
    else setImmediate(load)
  })

  function load() {
    if (window.isDestroyed()) return
    window.loadURL(FIRST_PAGE).catch((error) => console.error('The page of the vault has not loaded:', error))
  }

  async function offerToLoad() {
    // Nobody sees a message on a hidden window, and on macOS the whole app would wait for it.
    focus()
    try {
      await dialog.showMessageBox(window, {
        type: 'error',
        message: 'The vault has stopped twice within a minute.',
        detail: 'Load it again to go on. If it keeps stopping, quit Orvane Tavra and start it again.',
        buttons: ['Load again'],
      })
      load()
    } catch (error) {
      console.error('The message about the vault could not be shown:', error)
    }
  }

  load()
}
