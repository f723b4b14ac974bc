/** What `npm start` runs, except that the app is built already: SITE names its folder. */
import { endWithSentence } from '../../apps/web/host/listen.ts'
import { startWithOwnVault } from '../../apps/web/host/own-vault.ts'
import { createWebHost } from '../../apps/web/host/web-host.ts'

await startWithOwnVault(process.env, async (vault, addresses) =>
  createWebHost({ files: process.env.SITE!, vault, ...addresses }),
).catch(endWithSentence)
