/*
 * Tells the person how to get the extension in the browser that `detectBrowser` finds, which it
 * asks anew on each render. Firefox and Safari get a sentence about later; the browsers in the
 * list get a store button, or a notice while there is no link. An unrecognised browser gets the
 * general sentence with neither.
 */
import { ModalDialog } from '../../../ui/ModalDialog.tsx'
import { extensionStoreLink } from '../links.ts'
import { BROWSER_NAMES, type BrowserKind, detectBrowser } from './detect-browser.ts'

const EXTENSION_BROWSERS: readonly BrowserKind[] = ['chrome', 'edge', 'brave', 'vivaldi', 'opera', 'arc']

interface ExtensionDialogProps {
  onClose: () => void
  /**
   * Only leaving this out brings in `extensionStoreLink`; an explicit `null` stays `null` and
   * shows the notice.
   */
  storeLink?: string | null
}

export function ExtensionDialog({ onClose, storeLink = extensionStoreLink }: ExtensionDialogProps) {
  const browser = detectBrowser(navigator, document)
  // For `other` this is “your browser”, which still fits the sentence below.
  const name = BROWSER_NAMES[browser]
  const isLater = browser === 'firefox' || browser === 'safari'
  return (
    <ModalDialog
      title="Get the browser extension"
      closeLabel="Close extension dialog"
      closeOnBackdrop
      onClose={onClose}
    >
      <p>
        {isLater
          ? `The ${name} extension is coming later.`
          : `Fill and save passwords in ${name} with the Orvane Tavra extension.`}
      </p>
      {EXTENSION_BROWSERS.includes(browser) && !storeLink && (
        <p className="quiet">The Chrome Web Store listing is on its way.</p>
      )}
      <footer className="actions">
        <button type="button" className="button" onClick={onClose}>
          Close
        </button>
        {EXTENSION_BROWSERS.includes(browser) && storeLink && (
          <a className="button button-main" href={storeLink} target="_blank" rel="noopener noreferrer">
            Open the Chrome Web Store
          </a>
        )}
      </footer>
    </ModalDialog>
  )
}
