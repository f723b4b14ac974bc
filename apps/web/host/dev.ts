/** npm run dev: like npm start, but page and server follow every change of their sources. */
import { randomBytes } from 'node:crypto'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { createServer as createViteServer } from 'vite'
import { devTokenDefine } from './dev-token.ts'
import { endWithSentence } from './listen.ts'
import { onlyAtOwnNames } from './own-addresses.ts'
import { startWithOwnVault } from './own-vault.ts'
import { isVaultPath, pathOf } from './web-host.ts'

/** In dev-token mode page and server share a token. It is new at each start unless the environment sets one. */
const token = process.env.ORVANE_TAVRA_AUTH === 'dev-token' ? randomBytes(32).toString('base64url') : undefined
const env = { NODE_ENV: 'development', ORVANE_TAVRA_API_TOKEN: token, ...process.env }

await startWithOwnVault(env, async (vault, addresses) => {
  const host = createServer(
    onlyAtOwnNames(addresses, (request, response) => {
      if (isVaultPath(pathOf(request))) vault(request, response)
      else vite.middlewares(request, response)
    }),
  )
  const vite = await createViteServer({
    root: join(import.meta.dirname, '..'),
    // The other loaders write a file beside the configuration, and this process restarts when a file changes there.
    configLoader: 'native',
    define: devTokenDefine(env),
    server: { middlewareMode: { server: host }, hmr: { server: host } },
  })
  return host
}).catch(endWithSentence)
