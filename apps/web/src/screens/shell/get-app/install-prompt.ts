/**
 * The browser's offer to install the web vault as an app.
 *
 * It comes once, at a time of the browser's choosing and often before anybody asks, so it is kept for the whole life of
 * the page. An offer can be used only once; afterwards the browser may make another one.
 */
import { createStore } from '../../../lib/store.ts'

interface InstallPrompt extends Event {
  prompt(): Promise<unknown>
  readonly userChoice: Promise<{ outcome: 'accepted' | 'dismissed' }>
}

export const installPromptState = createStore<{ prompt: InstallPrompt | null; installed: boolean }>({
  prompt: null,
  installed: false,
})

/** Called once, when the page starts. */
export function captureInstallPrompt(): void {
  window.addEventListener('beforeinstallprompt', (event) => {
    // Keeps the browser from showing a banner of its own.
    event.preventDefault()
    installPromptState.set({ ...installPromptState.get(), prompt: event as InstallPrompt })
  })
  window.addEventListener('appinstalled', () => installPromptState.set({ prompt: null, installed: true }))
}

/** Uses the offer up and lets the browser ask the person. Returns a sentence about how that ended. */
export async function askToInstall(offer: InstallPrompt): Promise<string> {
  installPromptState.set({ ...installPromptState.get(), prompt: null })
  try {
    await offer.prompt()
    const { outcome } = await offer.userChoice
    return outcome === 'accepted'
      ? "Install requested. Follow the browser's instructions to finish."
      : 'No problem. You can install Tavra later from your browser menu.'
  } catch {
    return "The install prompt could not open. Use your browser's Install app menu option instead."
  }
}
