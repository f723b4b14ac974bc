/*
 * Runs the example backend against a test authority and checks the status and body that a visitor
 * gets. The authority starts first, because the backend needs its address and reads its
 * certificate files while it is being created. Each test that visits sets the authority's answer
 * beforehand, and that answer stays until the next test replaces it.
 */
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startAuthority } from '../test/authority.ts'
import { createExampleBackend } from './backend.node.ts'

const HANDLE = 'h'.repeat(43)
/**
 * The wanted cookie comes twice, with spaces around the first name and value. The backend must
 * take the first one, trimmed: with the second, the authority below would answer "revoked" and the
 * status would be 401.
 */
const COOKIE = `theme=dark; __Host-orvane_kol_account = ${HANDLE} ; __Host-orvane_kol_account=${'x'.repeat(43)}`
const ACTIVE = {
  version: 1,
  active: true,
  aud: 'kol-web',
  accountId: 'ada',
  scope: ['kol:read'],
  email: 'ada@example.org',
}

let authority: Awaited<ReturnType<typeof startAuthority>>
let folder: string
let backend: Server

beforeAll(async () => {
  authority = await startAuthority()
  folder = mkdtempSync(join(tmpdir(), 'example-backend-'))
  for (const [name, pem] of Object.entries(authority.tls)) writeFileSync(join(folder, name), pem)
  backend = createExampleBackend({
    TRUST_HTTPS_PROXY: '1',
    ORVANE_ACCOUNT_BACKCHANNEL: authority.url,
    ORVANE_ACCOUNT_CA: join(folder, 'ca'),
    KOL_CLIENT_CERT: join(folder, 'cert'),
    KOL_CLIENT_KEY: join(folder, 'key'),
  })
  // Port 0 lets the system pick a free port, which visit() reads back from the server.
  await once(backend.listen(0, '127.0.0.1'), 'listening')
})
afterAll(async () => {
  // Connections that fetch keeps open would otherwise delay the closing of the server.
  backend.closeAllConnections()
  backend.close()
  await authority.stop()
  rmSync(folder, { recursive: true })
})

async function visit(headers: Record<string, string>) {
  const { port } = backend.address() as AddressInfo
  const response = await fetch(`http://127.0.0.1:${port}/`, { headers })
  return [response.status, await response.text()]
}

it('tells only who is signed in', async () => {
  authority.answer = ({ body }) => [
    200,
    body.handle === HANDLE ? ACTIVE : { version: 1, active: false, reason: 'revoked' },
  ]
  // The authority's answer also holds an email and scopes, but the body passes on the account id
  // alone.
  expect(await visit({ 'x-forwarded-proto': 'https', cookie: COOKIE })).toEqual([200, '{"accountId":"ada"}'])
})

it.each<[string, [number, unknown?], Record<string, string>, number]>([
  ['a request that came over plain HTTP', [200, ACTIVE], { 'x-forwarded-proto': 'http' }, 400],
  ['a revoked handle', [200, { version: 1, active: false, reason: 'revoked' }], {}, 401],
  ['a handle that may not read', [200, { ...ACTIVE, scope: ['kol:run'] }], {}, 403],
  ['a request without the cookie', [200, ACTIVE], { cookie: 'theme=dark' }, 503],
  ['an authority that fails', [503, { version: 1, error: 'storage_unavailable' }], {}, 503],
])('answers %s with a status alone', async (_case, answer, headers, status) => {
  authority.answer = () => answer
  // The headers of the case come last, so they replace the defaults of the same name.
  expect(await visit({ 'x-forwarded-proto': 'https', cookie: COOKIE, ...headers })).toEqual([status, ''])
})

it('starts only behind a proxy that takes HTTPS', () => {
  // Run as a program with an empty environment, the backend throws before it listens, so the
  // process ends with status 1 and the message on stderr.
  const { status, stderr } = spawnSync(process.execPath, [join(import.meta.dirname, 'backend.node.ts')], {
    env: {},
    encoding: 'utf8',
  })
  expect(status).toBe(1)
  expect(stderr).toContain('set TRUST_HTTPS_PROXY=1 only behind an HTTPS-terminating proxy')
})
