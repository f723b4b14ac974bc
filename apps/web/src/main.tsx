/** The page start. */
import '@orvane-tavra/tavra-ui/tokens.css'
import './components.css'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { resumeAutoClear } from './lib/copy-with-auto-clear.ts'
import { createDisplayPreferences } from './lib/display-preferences.ts'
import { savePendingConsent } from './lib/pending-consent.ts'
import { captureInstallPrompt } from './screens/shell/get-app/install-prompt.ts'
import { boundDrawnTexts } from './ui/bound-drawn-texts.ts'
import { ClipboardNote } from './ui/ClipboardNote.tsx'
import { ignoreStrayPresses } from './ui/stray-presses.ts'
import { createApp } from './vault-app/app.ts'
import { bootVaultApp } from './vault-app/entry/boot-vault-app.ts'
import { fetchLatePieces } from './vault-app/late-pieces.ts'
import { VaultApp } from './vault-app/VaultApp.tsx'

// Safari 17, the last for macOS 12, lacks this.
URL.parse ??= (url, base) => (URL.canParse(url, base) ? new URL(url, base) : null)

boundDrawnTexts()
const app = createApp()
const preferences = createDisplayPreferences()
preferences.start()
captureInstallPrompt()
ignoreStrayPresses()
resumeAutoClear()
savePendingConsent(location.pathname, location.search)

// Browsers offer to install the app only if it has a service worker. The desktop window needs none.
if (!app.desktop && isSecureContext && navigator.serviceWorker) {
  addEventListener('load', () => void tendServiceWorkers(navigator.serviceWorker).catch(() => {}))
}

async function tendServiceWorkers(workers: ServiceWorkerContainer) {
  const own = await workers.register('/sw.js', { scope: '/' })
  // A page that an intruder once served can have left one that goes on showing such pages under some addresses.
  for (const other of await workers.getRegistrations()) if (other.scope !== own.scope) await other.unregister()
}

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <VaultApp app={app} preferences={preferences} />
    <ClipboardNote />
  </StrictMode>,
)

// Fetches what the unlock needs while the person types.
void bootVaultApp(app).then(() => fetchLatePieces('unlock'))
