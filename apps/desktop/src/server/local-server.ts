/** The vault server for "This computer only", which runs inside the app. */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'

export interface LocalServer {
  origin: string
  /** By these the server knows the window's requests from those of others on this computer. */
  headers: Record<string, string>
  close(): Promise<unknown>
}

export const DATABASE = 'orvane-tavra.sqlite'

/** The vault on this computer can't be opened. The message tells the owner what helps. */
export class LocalVaultError extends Error {
  override name = 'LocalVaultError'
}

/** What the owner can set for agents. The rest of the environment may be meant for another server on this computer. */
const SWITCHES = ['TAVRA_AGENT_SHIELD_REQUIRE_APPROVAL', 'TAVRA_AGENT_APPROVAL_CATEGORIES', 'TAVRA_CLOUD_TICKETS']

const WINDOW_KEY = 'x-orvane-tavra-window'

export async function startLocalServer(
  folder: string,
  environment: Record<string, string | undefined>,
): Promise<LocalServer> {
  // Takes a third of a second to load, which a start with a server elsewhere needn't wait for.
  const { LostSecretError, openVaultServer, tendConnections } = await import('@orvane-tavra/server')
  const vault = await openVaultServer({
    env: {
      ...Object.fromEntries(SWITCHES.map((name) => [name, environment[name]])),
      ORVANE_TAVRA_DB: join(folder, DATABASE),
      ORVANE_TAVRA_TRUST_PROXY: '1',
    },
    folder,
    // Agents elsewhere reach no vault that is only on this computer.
    relayVerify: false,
  }).catch((cause) => {
    if (!(cause instanceof LostSecretError)) throw cause
    const sentence = `The vault on this computer can't be opened: ${cause.place} is missing or isn't its own. Put that file back from a backup.`
    throw new LocalVaultError(sentence, { cause })
  })
  const windowKey = randomBytes(32).toString('hex')
  const server = createServer((request, response) => {
    const isFromWindow = request.headers[WINDOW_KEY] === windowKey
    if (!isFromWindow && (isFromWebsite(request) || isForCodes(request))) return response.writeHead(403).end()
    // The server counts attempts by the caller's address. So nobody else on this computer uses up the owner's.
    request.headers['x-forwarded-for'] = isFromWindow ? 'window' : '127.0.0.1'
    vault.server.emit('request', request, response)
  })
  tendConnections(server)

  async function close() {
    const closed = new Promise((resolve) => server.close(resolve))
    // The vault waits for requests. What is still open then has sent only half of one, and may never send the rest.
    await vault.close().finally(() => server.closeAllConnections())
    await closed
  }

  try {
    await once(server.listen(0, '127.0.0.1'), 'listening')
  } catch (error) {
    await close()
    throw error
  }
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return { origin, headers: { [WINDOW_KEY]: windowKey }, close }
}

/** Who reads the sign-up codes, which are never mailed, can sign up as anybody. */
const isForCodes = ({ url = '' }: IncomingMessage) => url.startsWith('/api/dev/outbox')

/**
 * Pages that the owner visits in a browser can reach this port too, and a website can make its own name point to this
 * computer.
 */
function isFromWebsite({ headers: { host = '', origin = '' } }: IncomingMessage): boolean {
  // A page that hides where it is from sends "null".
  return !host.startsWith('127.0.0.1:') || /^(http|null$)/.test(origin)
}
