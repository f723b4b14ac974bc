/**
 * The accounts site with the application Kol beside it, each at an HTTPS address of its own.
 *
 * The pages of the accounts site are no part of this system. A test client takes their place: it signs people up
 * through the account routes and makes their session the browser's cookie.
 */
import { createHash, generateKeyPairSync, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import type { RequestListener, ServerResponse } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { AccountClient } from '@orvane-tavra/web-core/accounts'
import type { Page } from 'playwright'
import { aCertificateAuthority } from '../../apps/server/test/certificates.ts'
import { freePort } from '../../apps/server/test/free-port.ts'
import { createVaultProxy } from '../../apps/web/host/vault-proxy.ts'
import { isVaultPath } from '../../apps/web/host/web-host.ts'
import { PASSWORD } from './person.ts'
import { startVault } from './running-vault.ts'

/** A resource server of somebody else, for which this site issues tokens. */
export const NOTES = { url: 'https://notes.example/mcp', scopes: ['notes:read', 'notes:write'], secret: 'of the notes' }

const EXAMPLE_CLIENTS = join(import.meta.dirname, '../../packages/account-signin-kit/example/clients.json')

/** `kind` is how Kol's client is registered: `public` for a page alone, `web` for a backend. */
export async function startAccountsSite(kind: 'public' | 'web') {
  const folder = mkdtempSync(join(tmpdir(), 'journey-accounts-'))
  const { issue } = await aCertificateAuthority()
  const [own, backend] = await Promise.all([
    issue({ type: 'dns', value: 'localhost' }),
    issue({ type: 'dns', value: 'backend.kol.example' }),
  ])
  const [site, kol] = await Promise.all([startHttps('accounts', own), startHttps('kol', own)])

  function file(name: string, content: string | Buffer) {
    const path = join(folder, name)
    writeFileSync(path, content)
    return path
  }

  const registry = JSON.parse(readFileSync(EXAMPLE_CLIENTS, 'utf8'))
  Object.assign(registry.clients['kol-web'], { kind, redirectUris: [`${kol.origin}/auth/callback`] })
  registry.resourceServers.kol.introspects = ['kol-web']
  const clientSecretSha256 = createHash('sha256').update(NOTES.secret).digest('hex')
  registry.clients.notes = { kind: 'introspection', clientSecretSha256 }
  const resources = { [NOTES.url]: { scopes: NOTES.scopes, introspectors: ['notes'] } }
  const { privateKey } = generateKeyPairSync('rsa', { modulusLength: 2048 })

  const backChannelPort = await freePort()
  const vault = await startVault({
    ORVANE_TAVRA_ACCOUNTS_ORIGIN: site.origin,
    ORVANE_TAVRA_V1_CSRF_KEY_FILE: file('csrf-key', randomBytes(32)),
    ORVANE_TAVRA_CLIENTS_FILE: file('clients.json', JSON.stringify(registry)),
    ORVANE_TAVRA_OIDC: '1',
    ORVANE_TAVRA_OIDC_KEY_ID: 'journeys',
    ORVANE_TAVRA_OIDC_KEY_FILE: file('oidc-key', privateKey.export({ type: 'pkcs8', format: 'pem' })),
    ORVANE_TAVRA_OAUTH_RESOURCES_FILE: file('resources.json', JSON.stringify(resources)),
    ORVANE_TAVRA_BACKCHANNEL_LISTEN: `127.0.0.1:${backChannelPort}`,
    ORVANE_TAVRA_BACKCHANNEL_TLS_CERT_FILE: file('server-cert', own.cert),
    ORVANE_TAVRA_BACKCHANNEL_TLS_KEY_FILE: file('server-key', own.key),
    ORVANE_TAVRA_BACKCHANNEL_CA_FILE: file('ca', own.ca),
    ORVANE_TAVRA_BACKCHANNEL_MIREL_IDENTITY: 'DNS:backend.mirel.example',
    ORVANE_TAVRA_MIREL_REDIRECT_URI: 'https://mirel.example/auth/callback',
  })
  site.answer(accountsPages(createVaultProxy(vault.origin)))

  async function signUp(email: string) {
    const accounts = new AccountClient({ baseUrl: vault.origin })
    await accounts.startSignup(email)
    return accounts.finishSignup({ email, code: await vault.mailedCode(email), password: PASSWORD })
  }

  /** Fetches an address of the site as programs do. Node can't resolve its name, so this asks the server directly. */
  function fetchThere(address: string, init: RequestInit) {
    const headers = new Headers(init.headers)
    headers.set('x-forwarded-proto', 'https')
    return fetch(address.replace(site.origin, vault.origin), { ...init, headers })
  }

  async function stop() {
    await Promise.all([site.stop(), kol.stop(), vault.stop()])
    rmSync(folder, { recursive: true })
  }

  const issuer = `https://localhost:${backChannelPort}`
  return {
    origin: site.origin,
    kol,
    /** What Kol's backend needs for the back channel. */
    backChannel: { issuer, tls: backend },
    /** The same as settings of the example backend. */
    backendSettings: {
      ORVANE_ACCOUNT_BACKCHANNEL: issuer,
      ORVANE_ACCOUNT_CA: join(folder, 'ca'),
      KOL_CLIENT_CERT: file('backend-cert', backend.cert),
      KOL_CLIENT_KEY: file('backend-key', backend.key),
    },
    signUp,
    fetchThere,
    stop,
  }
}

async function startHttps(name: string, tls: { cert: string; key: string }) {
  const server = createServer(tls)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    origin: `https://${name}.localhost:${(server.address() as AddressInfo).port}`,
    answer: (listener: RequestListener) => server.on('request', listener),
    async stop() {
      server.closeAllConnections()
      await once(server.close(), 'close')
    },
  }
}

/** Stands in for the pages of the accounts site, to which other sites send the browser to sign in and out. */
function accountsPages(vault: RequestListener): RequestListener {
  return (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'https://accounts.localhost')
    if (isVaultPath(pathname)) vault(request, response)
    else if (pathname === '/sign-out') redirect(response, searchParams.get('returnTo')!)
    else response.setHeader('content-type', 'text/html').end('<title>Accounts</title>')
  }
}

export function redirect(response: ServerResponse, location: string, headers: Record<string, string> = {}) {
  response.writeHead(302, { location, ...headers }).end()
}

/** Does what the sign-in page does: makes a new session the browser's, and returns to the address that asked for it. */
export async function signInThere(page: Page, sessionToken: string) {
  await page.waitForURL('**/sign-in?returnTo=*')
  await page.evaluate(async (token) => {
    const response = await fetch('/v1/session/establish', {
      method: 'POST',
      headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
      body: JSON.stringify({ version: 1 }),
    })
    if (!response.ok) throw new Error(await response.text())
    location.assign(new URLSearchParams(location.search).get('returnTo')!)
  }, sessionToken)
}

/** Does what the sign-out button of the accounts site does. */
export async function signOutThere(page: Page, origin: string) {
  await page.goto(origin)
  await page.evaluate(async () => {
    const { csrfToken } = await fetch('/v1/session').then((response) => response.json())
    const response = await fetch('/v1/logout', {
      method: 'POST',
      headers: { 'content-type': 'application/json', 'x-csrf-token': csrfToken },
      body: JSON.stringify({ version: 1, scope: 'parent' }),
    })
    if (!response.ok) throw new Error(await response.text())
  })
}
