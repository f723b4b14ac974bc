/** What `npm start` runs, except that the app is built already: SITE names its folder. */
import { endWithSentence } from '../../apps/web/host/listen.ts'
import { startWithOwnVault } from '../../apps/web/host/own-vault.ts'
import { createWebHost } from '../../apps/web/host/web-host.ts'

/** A journey lets time pass by this signal: enough for a sign-in to count as old. */
const realNow = Date.now
let aheadMs = 0
Date.now = () => realNow() + aheadMs
process.on('SIGUSR2', () => {
  aheadMs += 11 * 60_000
})

await startWithOwnVault(process.env, async (vault, addresses) =>
  createWebHost({ files: process.env.SITE!, vault, ...addresses }),
).catch(endWithSentence)
