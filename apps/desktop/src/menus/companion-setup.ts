/** "Set up browser companion" in the tray: browsers and AI apps on this computer can reach the vault afterwards. */
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts'
import { type MenuWindow, showMessage } from './show-message.ts'

interface CompanionSetupOptions {
  runtime: Pick<DesktopRuntime, 'app' | 'dialog'>
  window: () => MenuWindow | null
  environment: NodeJS.ProcessEnv
  /** Agent Shield's. */
  status: () => Promise<{ installed: boolean }>
}

/** Returns what the tray item does. It never fails: the person reads how it went. */
export function createCompanionSetup({ runtime, window, environment, status }: CompanionSetupOptions) {
  let isRunning = false

  async function isShieldInstalled(): Promise<boolean> {
    try {
      return (await status()).installed === true
    } catch {
      return false
    }
  }

  async function register() {
    // Shield's host has the same name, and browsers would start the companion's in its place.
    if (await isShieldInstalled()) return SHIELD_IS_INSTALLED
    try {
      // A packaged app brings the connector along, as a file that other programs can read.
      const connector = runtime.app.isPackaged ? join(process.resourcesPath, 'tavra-connect.mjs') : undefined
      await registerBrowserCompanion(environment, connector)
      return REGISTERED
    } catch (error) {
      // The reason is for whoever started the app in a terminal.
      console.error((error as Error).message)
      return FAILED
    }
  }

  return async function setUpCompanion(): Promise<void> {
    // Two installers at a time would write the same files.
    if (isRunning) return
    isRunning = true
    const outcome = await register()
    isRunning = false
    await showMessage(runtime.dialog, window(), outcome).catch(() => console.error(outcome.message))
  }
}

/**
 * Runs the native host's installer with this app's own program, which the browsers and AI apps then start too: there may be
 * no other that runs scripts. `connector` is the file to run when the app has no source tree beside it.
 */
export async function registerBrowserCompanion(environment: NodeJS.ProcessEnv, connector?: string): Promise<void> {
  // Loaded only now, since no other start of the app needs it.
  const { programArguments } = await import('@orvane-tavra/mcp-native-host')
  const env = { ...environment, ELECTRON_RUN_AS_NODE: '1' }
  try {
    await promisify(execFile)(process.execPath, programArguments('install-host', connector), { env, windowsHide: true })
  } catch (error) {
    throw new Error(`The browser companion setup could not finish. ${(error as Error).message}`)
  }
}

const SHIELD_IS_INSTALLED = {
  type: 'info',
  message: 'Agent Shield is installed.',
  detail: 'Shield already connects the Orvane Tavra extension. Manage it in Agents > Connect an agent.',
} as const

const REGISTERED = {
  type: 'info',
  message: 'Browser companion registered.',
  detail: 'Reload the Orvane Tavra extension to use AI access.',
} as const

const FAILED = {
  type: 'error',
  message: 'Browser companion setup failed.',
  detail: 'Try again from the tray menu.',
} as const
