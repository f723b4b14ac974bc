import { createServer, type Server } from 'node:http'
import { createAuthorityV1 } from './accounts-site/authority-v1.ts'
import { createRequestHandler } from './http/pipeline.ts'
import { closePromptly } from './http/prompt-close.ts'
import type { AuthConfig } from './settings/auth.ts'
import { localStore } from './settings/local-store.ts'
import { webOriginFromEnv } from './settings/server-settings.ts'
import type { CiphertextStore } from './store/ciphertext-store.ts'

export interface ServerOptions {
  auth: AuthConfig
  /** Where the web vault is served. With an https origin everything under /api/ is answered over HTTPS only. */
  webOrigin?: string
  /** Accepts key bundles with a password derivation too weak for anything but tests; never in production. */
  allowInsecureTestKdf?: boolean
}

/**
 * Builds the vault server's services in their order and the HTTP server over them. It listens to nothing yet, and
 * whoever opened the store closes it.
 */
export function createOrvaneTavraServer(
  store: CiphertextStore = localStore(),
  { auth, webOrigin = webOriginFromEnv(process.env), allowInsecureTestKdf = false }: ServerOptions,
): Server {
  if (!auth) throw new Error('auth configuration is required')
  if (!['accounts', 'dev-token'].includes(auth.mode)) throw new Error(`unknown auth mode: ${auth.mode}`)

  const server = createServer(
    createRequestHandler({
      auth,
      store,
      accountsSite: accountsSiteOf(auth, store),
      webOrigin,
      strictApproval: false,
      allowInsecureTestKdf: allowInsecureTestKdf && auth.production !== true,
    }),
  )
  closePromptly(server)
  return server
}

function accountsSiteOf(auth: AuthConfig, store: CiphertextStore) {
  if (auth.mode !== 'accounts' || !auth.v1) return null
  return createAuthorityV1({ accounts: auth.accounts, store, ...auth.v1, registry: auth.delegation?.registry })
}
