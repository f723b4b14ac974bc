/** Runs the app in an installed Chromium, where there is no Electron. */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { findChromium } from '../../../scripts/chromium.js'
import { createChromiumShell } from '../chromium-shell/chromium-shell.ts'
import desktop from '../package.json' with { type: 'json' }
import { createShieldGatewayHost } from '../src/shield/shield-gateway-host.ts'
import { startDesktop } from '../src/start-desktop.ts'
import { hasDisplay } from './display.ts'

const ANOTHER = 'CHROMIUM=/path/to/chromium npm run desktop -- --chromium'

/** Runs the app until it quits. Fails with a sentence for the person. */
export async function runInChromium(environment: NodeJS.ProcessEnv): Promise<void> {
  if (!hasDisplay(environment)) throw new Error('The app needs a display, and there is none.')
  if (!findChromium(environment)) throw new Error(`There is no Chromium. Install one, or say where it is: ${ANOTHER}`)

  const home = homedir()
  const dataFolder = join(settingsFolder(home, environment), desktop.productName)
  const shell = createChromiumShell({ home, dataFolder, headless: false })
  const { app } = shell.runtime
  let isQuitting = false
  app.on('before-quit', () => {
    isQuitting = true
  })
  // A second signal ends the process at once.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, app.quit)

  await startDesktop({ runtime: shell.runtime, environment, createShieldHost: createShieldGatewayHost })
  const isUseless = await shell.page('Orvane Tavra').then(
    () => false,
    () => !isQuitting,
  )
  if (isUseless) app.quit()
  // There is no tray icon from which people could do either.
  else if (!isQuitting) console.log('Ctrl+C ends the app. If you close its window, start it again to bring that back.')
  await shell.exited
  if (isUseless) throw new Error(`This Chromium can't show the app. Another one may: ${ANOTHER}`)
}

/** Where Electron keeps the folders of its apps, so that the vault is the same one in both. */
function settingsFolder(home: string, { APPDATA, XDG_CONFIG_HOME }: NodeJS.ProcessEnv): string {
  if (process.platform === 'win32') return APPDATA || join(home, 'AppData/Roaming')
  if (process.platform === 'darwin') return join(home, 'Library/Application Support')
  return XDG_CONFIG_HOME || join(home, '.config')
}
