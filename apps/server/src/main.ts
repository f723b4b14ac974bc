import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { installGracefulShutdown } from './http/shutdown.ts'
import { openVaultServer } from './open-server.ts'
import type { Environment } from './settings/environment.ts'

const DEV_OUTBOX_WARNING =
  'Orvane Tavra accounts: no mail provider set, so sign-up codes go to the development outbox (GET /api/dev/outbox?email=...).'

/** The standalone vault server. */
async function start(env: Environment) {
  const { server, openPeerServers, workers, auth, port, bindAddress } = await openVaultServer(env)
  if (auth.mode === 'accounts' && auth.devOutbox) console.warn(DEV_OUTBOX_WARNING)
  const peerServers = await openPeerServers()
  installGracefulShutdown({ servers: [server, ...peerServers], workers })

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
