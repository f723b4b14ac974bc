/** The page start. */
import '@orvane-tavra/tavra-ui/tokens.css'
import './components.css'
import { loadVaultCoreWasm } from '@orvane-tavra/web-core'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { createDisplayPreferences } from './lib/display-preferences.ts'
import { captureInstallPrompt } from './screens/shell/get-app/install-prompt.ts'
import { createApp } from './vault-app/app.ts'
import { bootVaultApp } from './vault-app/flows/boot-vault-app.ts'
import { loadOpenVault } from './vault-app/load-open-vault.ts'
import { VaultApp } from './vault-app/VaultApp.tsx'

const app = createApp()
const preferences = createDisplayPreferences()
preferences.start()
captureInstallPrompt()

// The app can be installed only with a service worker. The desktop window is one already.
if (!app.desktop && isSecureContext && navigator.serviceWorker) {
  addEventListener('load', () => navigator.serviceWorker.register('/sw.js', { scope: '/' }).catch(() => {}))
}

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <VaultApp app={app} preferences={preferences} />
  </StrictMode>,
)

// What the unlock needs comes while the person types. Whatever keeps it away now is told when it is needed.
bootVaultApp(app)
  .then(() => Promise.all([loadVaultCoreWasm(), loadOpenVault()]))
  .catch(() => {})
