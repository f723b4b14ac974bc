import { createServer, type RequestListener, type Server } from 'node:http'
import { resolve, sep } from 'node:path'
import {
  DATA_FOLDER,
  databasePathFromEnv,
  type Environment,
  openVaultServer,
  ownTwoStepKey,
  serverSettingsFromEnv,
  stopWithProcess,
  tendConnections,
} from '@orvane-tavra/server'
import { listen } from './listen.ts'
import { type OwnAddresses, ownAddressesFromEnv } from './own-addresses.ts'

/**
 * Starts a vault server in this process, behind the one address that people open. `serve` builds the web server for
 * that address, which hands the vault its requests directly: the vault sees the caller's own address and needs no
 * second port.
 */
export async function startWithOwnVault(
  env: Environment,
  serve: (vault: RequestListener, addresses: OwnAddresses) => Promise<Server>,
) {
  // A copy, since the build of the web app changes the environment.
  const settings = { ...env, PORT: env.PORT || '4173' }
  const addresses = ownAddressesFromEnv(settings)
  const { origin } = addresses
  const { port, bindAddress } = serverSettingsFromEnv(settings)
  // Fails if the port is taken, before anything is built or opened.
  await listen(createServer(), port, bindAddress).then((probe) => probe[Symbol.asyncDispose]())

  // In production the operator decides where the key is kept.
  const isProduction = env.NODE_ENV === 'production'
  const twoStepKey = env.ORVANE_TAVRA_2FA_KEY || (isProduction ? undefined : ownTwoStepKey(DATA_FOLDER))
  const vault = await openVaultServer({
    env: { ...settings, ORVANE_TAVRA_WEB_ORIGIN: origin, ORVANE_TAVRA_2FA_KEY: twoStepKey },
  })
  const { server, auth } = vault

  const host = await serve((request, response) => server.emit('request', request, response), addresses)
  tendConnections(host)
  await vault.letPeersIn()
  stopWithProcess(vault, host)
  await listen(host, port, bindAddress)

  console.log(`\nOrvane Tavra is at ${origin}\n\n  ${whatToBackUp(settings).join('\n  ')}`)
  if (auth.mode === 'accounts' && auth.devOutbox) {
    console.log('  No mail is sent. It appears here instead, with the code that a sign-up asks for.')
    auth.devOutbox.onMessage = showMail
  }
  console.log('  Ctrl+C stops it.\n')
}

/** Returns where the data lies, and the secrets too if they aren't in the same folder. */
export function whatToBackUp(env: Environment): string[] {
  const database = databasePathFromEnv(env)
  const data = `Its data lies in ${database}`
  const areSecretsSet = env.ORVANE_TAVRA_OPAQUE_SETUP && env.ORVANE_TAVRA_2FA_KEY
  // In production no secret is made up, and the development token needs none.
  const hasOwnSecrets = !areSecretsSet && env.NODE_ENV !== 'production' && env.ORVANE_TAVRA_AUTH !== 'dev-token'
  if (!hasOwnSecrets || resolve(database).startsWith(DATA_FOLDER + sep)) return [data]
  return [data, `The secrets that signing in needs lie in ${DATA_FOLDER}. Back them up with the database.`]
}

function showMail({ to, text }: { to: string; text: string }) {
  // Whoever signs up chooses the address. Control characters in it could rewrite what the terminal shows.
  console.log(`Mail to ${to}: ${text}`.replace(/\p{C}/gu, ''))
}
