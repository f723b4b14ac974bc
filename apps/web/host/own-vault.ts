import { randomBytes } from 'node:crypto'
import { createServer, type RequestListener, type Server } from 'node:http'
import { join } from 'node:path'
import {
  DATA_FOLDER,
  databasePathFromEnv,
  type Environment,
  openVaultServer,
  readOrCreatePrivateFile,
  serverSettingsFromEnv,
  stopWithProcess,
  tendConnections,
} from '@orvane-tavra/server'
import { listen } from './listen.ts'

/**
 * Starts a vault server in this process, behind the one address that people open. `serve` builds the web server for
 * that address, which hands the vault its requests directly: the vault sees the caller's own address and needs no
 * second port.
 */
export async function startWithOwnVault(
  env: Environment,
  serve: (vault: RequestListener, origin: string) => Promise<Server>,
) {
  const settings = { ...env, PORT: env.PORT || '4173' }
  const origin = env.ORVANE_TAVRA_WEB_ORIGIN || `http://localhost:${settings.PORT}`
  const { port, bindAddress } = serverSettingsFromEnv(settings)
  // Fails if the port is taken, before anything is built or opened.
  await listen(createServer(), port, bindAddress).then((probe) => probe[Symbol.asyncDispose]())

  const twoStepKey = env.ORVANE_TAVRA_2FA_KEY || ownTwoStepKey(env)
  const vault = await openVaultServer({
    env: { ...settings, ORVANE_TAVRA_WEB_ORIGIN: origin, ORVANE_TAVRA_2FA_KEY: twoStepKey },
  })
  const { server, auth } = vault

  const host = await serve((request, response) => server.emit('request', request, response), origin)
  tendConnections(host)
  stopWithProcess(vault, host)
  await listen(host, port, bindAddress)

  console.log(`\nOrvane Tavra is at ${origin}\n\n  Its data lies in ${databasePathFromEnv(env)}`)
  if (auth.mode === 'accounts' && auth.devOutbox) {
    console.log(`  No mail is sent. Read a sign-up code at ${origin}/api/dev/outbox?email=<address>`)
  }
  console.log('  Ctrl+C stops it.\n')
}

/** Without a key nobody could turn two-step sign-in on. In production the operator decides where the key is kept. */
function ownTwoStepKey(env: Environment): string | undefined {
  if (env.NODE_ENV === 'production') return undefined
  return readOrCreatePrivateFile(join(DATA_FOLDER, 'two-step-key.txt'), () => randomBytes(32).toString('base64'))
}
