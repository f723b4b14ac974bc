/**
 * What people and programs get of a vault server elsewhere: its data, and no page.
 *
 * This host has the vault's own name, where people type their vault password. A page of that server's could ask for it
 * there, and some headers do more than describe an answer: one has the browser forget what it has seen of the vault,
 * another has it ask for a password. So only what the API needs passes.
 */
import type { IncomingMessage, OutgoingHttpHeaders } from 'node:http'
import { type PassOn, passAllOn } from './vault-proxy.ts'

/** No browser shows these as a page or runs them. */
const DATA =
  /^(application\/(json|private-token-(issuer-directory|response))|text\/(event-stream|plain))(; charset=utf-8)?$/

const HEADERS = [
  'content-encoding',
  'content-length',
  'dpop-nonce',
  'mcp-protocol-version',
  'mcp-session-id',
  'retry-after',
]

/** How AI apps learn what to prove. For any other scheme, a browser could ask the person for a password. */
const CHALLENGE = String.raw`(Bearer|DPoP) [\w-]+="[^"\\]*"(, [\w-]+="[^"\\]*")*`
const CHALLENGES = new RegExp(`^${CHALLENGE}(, ${CHALLENGE})*$`)

const FOR_PROGRAMS =
  'This address is for programs. If an AI app has sent you here, remove your vault in its settings and add it again.\n'

/**
 * Passes on data at the vault's own name. The accounts site's name may be another one: there, the vault server has pages to
 * show, and a session to begin.
 */
export function passDataOn(origin: string, accountsOrigin = ''): PassOn {
  const own = new URL(origin)
  const accounts = URL.parse(accountsOrigin)?.hostname

  return (answer, response) => {
    const { host, accept = '' } = response.req.headers
    const name = URL.parse(`http://${host}`)?.hostname
    if (accounts && name === accounts && name !== own.hostname) return passAllOn(answer, response)

    const headers: OutgoingHttpHeaders = { 'cache-control': 'no-store', 'x-content-type-options': 'nosniff' }
    const { location = '' } = answer.headers
    if (answer.statusCode === 302 && URL.parse(location)?.origin === own.origin) {
      // An AI app sends the browser to the vault server, which leads it on to the vault's own page.
      response.writeHead(302, { ...headers, location }).end()
    } else if (accept.includes('text/html')) {
      response.writeHead(406, { ...headers, 'content-type': 'text/plain; charset=utf-8' }).end(FOR_PROGRAMS)
    } else {
      passAllOn(answer, response, { ...headers, ...dataHeaders(answer) })
    }
  }
}

function dataHeaders({ headers }: IncomingMessage): OutgoingHttpHeaders {
  const { 'content-type': type = '', 'www-authenticate': challenges = '' } = headers
  return {
    ...Object.fromEntries(HEADERS.filter((name) => name in headers).map((name) => [name, headers[name]])),
    'content-type': DATA.test(type) ? type : 'application/octet-stream',
    ...(CHALLENGES.test(challenges) && { 'www-authenticate': challenges }),
  }
}
