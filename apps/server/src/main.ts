/*
 * Opens the vault server from the environment, waits for `letPeersIn`, registers the stop handling
 * and only then starts to listen. An error in one of these steps is printed and ends the process
 * with code 1.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import type { Environment } from './lib/environment.ts'
import { openVaultServer, stopWithProcess } from './open-server.ts'

const DEV_OUTBOX_WARNING =
  'Orvane Tavra accounts: no mail provider set, so sign-up codes go to the development outbox (GET /api/dev/outbox?email=...).'

/** Starts the standalone vault server. */
async function start(env: Environment) {
  const vault = await openVaultServer({ env })
  const { server, auth, port, bindAddress } = vault
  if (auth.mode === 'accounts' && auth.devOutbox) console.warn(DEV_OUTBOX_WARNING)
  await vault.letPeersIn()
  stopWithProcess(vault, server)

  server.listen(port, bindAddress)
  // `once` also rejects when the server emits `error`, so a port that is taken reaches the `catch`
  // below.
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
