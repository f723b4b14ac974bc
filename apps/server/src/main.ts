import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { installGracefulShutdown } from './http/shutdown.ts'
import { createOrvaneTavraServer } from './server.ts'
import { authFromEnv } from './settings/auth.ts'
import type { Environment } from './settings/environment.ts'
import { localStore } from './settings/local-store.ts'
import { serverSettingsFromEnv } from './settings/server-settings.ts'

/** The standalone vault server. The listener opens last, so a wrong setting never leaves half a server running. */
async function start(env: Environment) {
  const auth = await authFromEnv(env)
  const { port, bindAddress, webOrigin, allowInsecureTestKdf } = serverSettingsFromEnv(env)
  console.warn(
    'Orvane Tavra is using the shared development token (ORVANE_TAVRA_AUTH=dev-token). Do not expose this server publicly.',
  )

  const store = localStore(env)
  const server = createOrvaneTavraServer(store, { auth, webOrigin, allowInsecureTestKdf })
  installGracefulShutdown({ servers: [server], workers: [] })

  server.listen(port, bindAddress)
  await once(server, 'listening')
  const { port: openPort } = server.address() as AddressInfo
  console.log(`Orvane Tavra sync server listening on http://${bindAddress}:${openPort} (auth: ${auth.mode})`)
}

if (import.meta.main) {
  start(process.env).catch((error: Error) => {
    console.error(error.message)
    process.exit(1)
  })
}
