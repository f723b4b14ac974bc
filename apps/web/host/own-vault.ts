import { createServer, type RequestListener, type Server } from 'node:http'
import {
  dataFolderFromEnv,
  type Environment,
  openVaultServer,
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

  const vault = await openVaultServer({ env: { ...settings, ORVANE_TAVRA_WEB_ORIGIN: origin } })
  const { server, auth } = vault

  const host = await serve((request, response) => server.emit('request', request, response), addresses)
  tendConnections(host)
  await vault.letPeersIn()
  stopWithProcess(vault, host)
  await listen(host, port, bindAddress)

  console.log(`\nOrvane Tavra is at ${origin}`)
  // Meanwhile anybody on this computer could answer there, and the browser may have kept their page.
  if (origin.startsWith('http:')) {
    console.log('If the page was open while the vault was stopped, reload it with Shift held before typing anything.')
  }
  console.log(`\n  ${whatToBackUp(settings).join('\n  ')}`)
  if (auth.mode === 'accounts' && auth.devOutbox) {
    console.log('  No mail is sent. It appears here instead, with the code that a sign-up asks for.')
    auth.devOutbox.onMessage = showMail
  }
  console.log('  Ctrl+C stops it.\n')
}

/** Says what a backup needs. Without the secrets, nobody could sign in to the copy. */
export function whatToBackUp(env: Environment): string[] {
  const folder = `Its data is the folder ${dataFolderFromEnv(env)}`
  const secrets = ['ORVANE_TAVRA_OPAQUE_SETUP', 'ORVANE_TAVRA_2FA_KEY'].filter((name) => env[name])
  return [
    secrets.length > 0 ? `${folder}, with the secrets in the settings ${secrets.join(' and ')}.` : `${folder}.`,
    'To keep a backup, stop the vault and copy all of that.',
  ]
}

function showMail({ to, text }: { to: string; text: string }) {
  // Whoever signs up chooses the address. Control characters in it could rewrite what the terminal shows.
  console.log(`Mail to ${to}: ${text}`.replace(/\p{C}/gu, ''))
}
