/** A backend that answers with the account id of the signed-in person, if the person has allowed "kol:read". */
import { readFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import {
  DEFAULT_COOKIE_NAME,
  introspect,
  OrvaneAccountServerError,
  requireScope,
} from '@orvane-tavra/account-signin-kit/server'

export function createExampleBackend(env: NodeJS.ProcessEnv): Server {
  if (env.TRUST_HTTPS_PROXY !== '1') {
    throw new Error('set TRUST_HTTPS_PROXY=1 only behind an HTTPS-terminating proxy')
  }
  const setting = (name: string) => env[name] || fail(`${name} is not set`)
  const authority = {
    issuer: setting('ORVANE_ACCOUNT_BACKCHANNEL'),
    aud: 'kol-web',
    tls: {
      cert: readFileSync(setting('KOL_CLIENT_CERT')),
      key: readFileSync(setting('KOL_CLIENT_KEY')),
      ca: readFileSync(setting('ORVANE_ACCOUNT_CA')),
    },
  }

  return createServer(async (request, response) => {
    if (request.headers['x-forwarded-proto'] !== 'https') return response.writeHead(400).end()
    try {
      const handle = cookieIn(request.headers.cookie, DEFAULT_COOKIE_NAME)
      const { accountId } = requireScope(await introspect(handle, authority), 'kol:read')
      response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify({ accountId }))
    } catch (error) {
      response.writeHead(statusOf(error)).end()
    }
  })
}

/** Returns the value of the first cookie of that name. */
function cookieIn(header = '', wanted: string): string {
  for (const cookie of header.split(';')) {
    const [name, ...value] = cookie.split('=')
    if (name!.trim() === wanted) return value.join('=').trim()
  }
  return ''
}

/** When the authority can't be asked, the person may well be signed in: the status is 503, not 401. */
function statusOf(error: unknown): number {
  const code = error instanceof OrvaneAccountServerError ? error.code : ''
  if (code === 'inactive') return 401
  return code === 'insufficient_scope' ? 403 : 503
}

function fail(message: string): never {
  throw new Error(message)
}

if (import.meta.main) createExampleBackend(process.env).listen(3000, '127.0.0.1')
