/*
 * Shows one of three states: the app is installed, the browser's offer can be used, or the person
 * has to follow written steps. The offer comes from `installPromptState`, outside the dialog;
 * `install` passes it to `askToInstall` and shows the answer as a message. That message then
 * stands in place of the written steps.
 */
import { useRef, useState } from 'react'
import { useStore } from '../../../lib/use-store.ts'
import { ModalDialog } from '../../../ui/ModalDialog.tsx'
import { type BrowserKind, detectBrowser } from './detect-browser.ts'
import { askToInstall, installPromptState } from './install-prompt.ts'

/** Installs the web vault as an app through the browser's own offer. Where there is none, it tells the person how. */
export function InstallAppDialog({ onClose }: { onClose: () => void }) {
  const { prompt, ...state } = useStore(installPromptState)
  // Either sign is enough. The display mode is read during the render and not watched, so a change
  // shows at the next render.
  const installed = state.installed || matchMedia('(display-mode: standalone)').matches
  const [isAsking, setIsAsking] = useState(false)
  const [message, setMessage] = useState('')
  const closeButton = useRef<HTMLButtonElement>(null)

  async function install() {
    // `isAsking` keeps a second press from using the same offer while the first is still being
    // answered.
    if (!prompt || isAsking) return
    setIsAsking(true)
    setMessage(await askToInstall(prompt))
    setIsAsking(false)
    // The install button had the focus and is gone now.
    closeButton.current?.focus()
  }

  // `isAsking` keeps the button drawn if the offer leaves the store during the wait: with `prompt`
  // at `null` it still gives `true`, so the written steps don't flash up behind the browser's
  // prompt.
  const canInstall = !installed && (prompt !== null || isAsking)
  return (
    <ModalDialog title="Download app" closeLabel="Close install dialog" closeOnBackdrop onClose={onClose}>
      <p>
        {installed
          ? 'Orvane Tavra is already running as an installed app.'
          : 'Install Orvane Tavra as an app on this device. Your vault and sign-in stay exactly the same.'}
      </p>
      {!installed && !canInstall && !message && (
        <p role="status">{installInstructions(detectBrowser(navigator, document))}</p>
      )}
      {message && <p role="status">{message}</p>}
      <footer className="actions">
        <button type="button" className="button" ref={closeButton} onClick={onClose}>
          Close
        </button>
        {canInstall && (
          <button type="button" className="button button-main" disabled={isAsking} onClick={install}>
            {isAsking ? 'Opening install prompt…' : 'Install Tavra'}
          </button>
        )}
      </footer>
    </ModalDialog>
  )
}

/**
 * Browsers without a case of their own, `other` among them, get the general steps.
 */
function installInstructions(browser: BrowserKind): string {
  switch (browser) {
    case 'safari':
      return 'On iPhone or iPad, tap Share, then Add to Home Screen. On Mac, choose File, then Add to Dock.'
    case 'firefox':
      return 'On Firefox for Windows, click the web-app icon in the address bar to add Tavra to your taskbar. On Mac or Linux, use Chrome or Edge to install it. On Android, open the Firefox menu and choose Install.'
    default:
      return "Use the install icon in your browser's address bar, or open its menu and choose Install app. If you don't see that option, try Chrome or Edge."
  }
}
