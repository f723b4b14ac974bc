/** npm start: builds the web app and serves it together with the vault server, from one process at one address. */
import { join } from 'node:path'
import { build } from 'vite'
import { devTokenDefine } from './dev-token.ts'
import { endWithSentence } from './listen.ts'
import { startWithOwnVault } from './own-vault.ts'
import { createWebHost } from './web-host.ts'

const root = join(import.meta.dirname, '..')

await startWithOwnVault(process.env, async (vault, addresses) => {
  await build({ root, logLevel: 'warn', define: devTokenDefine(process.env) })
  return createWebHost({ files: join(root, 'dist'), vault, ...addresses })
}).catch(endWithSentence)
