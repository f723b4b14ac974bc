/** Run before a Windows build, so that no release comes without Agent Shield. */
import { join } from 'node:path'
import { missingShieldFiles } from './shield-payload.ts'

const payload = join(import.meta.dirname, '../dist/shield')
const missing = await missingShieldFiles(payload)
if (missing.length > 0) {
  console.error(`Build Agent Shield first. In ${payload} there is no ${missing.join(' and no ')}.`)
  process.exitCode = 1
}
