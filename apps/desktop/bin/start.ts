/**
 * npm run desktop: builds the vault's page and the scripts of the windows, then starts the app. Deep links and other
 * arguments are for the app.
 */
import { join } from 'node:path'
import { build } from 'vite'
import { writeBridgeScripts } from '../src/bridge-scripts/bundle-bridge-script.ts'
import { findElectron, runInElectron } from './electron.ts'

const args = process.argv.slice(2)
// A copy, since the build of the page changes the environment.
const environment = { ...process.env }

async function buildApp() {
  await build({ root: join(import.meta.dirname, '../../web'), logLevel: 'warn' })
  await writeBridgeScripts()
}

try {
  const program = await findElectron(environment)
  await buildApp()
  await runInElectron(program, args, environment)
} catch (error) {
  console.error((error as Error).message)
  process.exitCode = 1
}
