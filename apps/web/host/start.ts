/** npm start: builds the web app and serves it together with the vault server, from one process at one address. */
import { BUILT_SITE, buildSite } from './built-site.ts'
import { devTokenDefine } from './dev-token.ts'
import { endWithSentence } from './listen.ts'
import { startWithOwnVault } from './own-vault.ts'
import { createWebHost } from './web-host.ts'

await startWithOwnVault(process.env, async (vault, addresses) => {
  await buildSite(devTokenDefine(process.env))
  return createWebHost({ files: BUILT_SITE, vault, ...addresses })
}).catch(endWithSentence)
