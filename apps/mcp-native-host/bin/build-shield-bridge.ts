/** Builds what the signed host of Agent Shield starts into the folder of its payload. */
import { resolve } from 'node:path'
import { buildShieldBridge } from '../src/agent-shield/build-shield-bridge.ts'

const [folder] = process.argv.slice(2)
if (folder) {
  await buildShieldBridge(resolve(folder))
} else {
  console.error('Usage: build-shield-bridge <folder of the payload>')
  process.exitCode = 1
}
