import type { RequestListener } from 'node:http'
import type { Environment } from '@orvane-tavra/server'

export interface OwnAddresses {
  /** The origin that people use. */
  origin: string
  /** Other origins whose requests a proxy hands to this host, such as that of the accounts site. */
  otherOrigins?: string[]
}

export function ownAddressesFromEnv(env: Environment): OwnAddresses {
  return {
    origin: env.ORVANE_TAVRA_WEB_ORIGIN || `http://localhost:${env.PORT || '4173'}`,
    otherOrigins: [env.ORVANE_TAVRA_ACCOUNTS_ORIGIN ?? '', env.PUBLIC_ORIGIN ?? ''].filter((origin) =>
      URL.canParse(origin),
    ),
  }
}

const REFUSAL =
  "Orvane Tavra doesn't answer under this name. Its own address is the setting ORVANE_TAVRA_WEB_ORIGIN, and a proxy in front has to pass the Host header on.\n"

/**
 * Refuses every request that was meant for another name.
 *
 * Any website can make its name point to this machine while a person looks at it. Their browser then takes the vault
 * for a part of that website, whose pages could read all answers. Ports don't matter: such a request carries the
 * website's name all the same.
 */
export function onlyAtOwnNames({ origin, otherOrigins = [] }: OwnAddresses, answer: RequestListener): RequestListener {
  const names = new Set(['localhost', '127.0.0.1', ...[origin, ...otherOrigins].map((own) => new URL(own).hostname)])
  return (request, response) => {
    // Whoever checks the server's health often names it by its network address. The answer says nothing else.
    const name = URL.parse(`http://${request.headers.host}`)?.hostname ?? ''
    if (names.has(name) || request.url === '/healthz') return answer(request, response)
    response.writeHead(421, { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' }).end(REFUSAL)
  }
}
