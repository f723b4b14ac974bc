import { once } from 'node:events'
import { type AddressInfo, isIPv6 } from 'node:net'
import { createRegistrations } from './registrations.ts'
import { createRelay } from './relay.ts'
import { type Environment, readSettings } from './settings.ts'

/** Starts the relay, which stops on SIGINT or SIGTERM. The second signal of a kind ends it at once. */
async function start(env: Environment) {
  const { listen, tls, vault } = readSettings(env)
  const registrations = createRegistrations(vault)
  const { server, close } = createRelay({ tls, registrations })

  server.listen(listen.port, listen.host)
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const host = isIPv6(listen.host) ? `[${listen.host}]` : listen.host
  console.log(`Orvane Tavra relay listening on ${tls ? 'wss' : 'ws'}://${host}:${port}`)
  // Logs what is wrong if the vault server doesn't answer, before the first PC comes.
  registrations.find('').catch(() => {})

  async function stop() {
    await close()
    registrations.close()
  }
  process.once('SIGINT', stop)
  process.once('SIGTERM', stop)
}

if (import.meta.main) {
  start(process.env).catch((error: Error) => {
    console.error(error.message)
    process.exitCode = 1
  })
}
