/**
 * npm run desktop: builds the vault's page and the scripts of the windows, then starts the app. Deep links and other
 * arguments are for the app.
 */
import { buildSite } from '@orvane-tavra/web/built-site'
import { writeBridgeScripts } from '../src/bridge-scripts/bundle-bridge-script.ts'
import { findElectron, runInElectron } from './electron.ts'

const args = process.argv.slice(2)
// A copy, since the build of the page changes the environment.
const environment = { ...process.env }

try {
  if (args.includes('--chromium')) {
    await buildSite()
    const { runInChromium } = await import('./chromium.ts')
    await runInChromium(environment)
  } else {
    const program = await findElectron(environment)
    await buildSite()
    await writeBridgeScripts()
    await runInElectron(program, args, environment)
  }
} catch (error) {
  console.error((error as Error).message)
  process.exitCode = 1
}
