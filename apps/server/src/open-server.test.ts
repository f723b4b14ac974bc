import { generateKeyPairSync, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, get } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { aCertificateAuthority, type Identity } from '../test/certificates.ts'
import { openVaultServer } from './open-server.ts'

const folder = mkdtempSync(join(tmpdir(), 'vaults-'))
let identity: Identity
beforeAll(async () => {
  const { issue } = await aCertificateAuthority()
  identity = await issue({ type: 'dns', value: 'localhost' })
})
afterAll(() => rmSync(folder, { recursive: true }))

async function freePort() {
  const probe = createServer().listen(0, '127.0.0.1')
  await once(probe, 'listening')
  const { port } = probe.address() as AddressInfo
  await probe[Symbol.asyncDispose]()
  return port
}

/** Opens a server with all parts that start timers or listen: accounts, back channel, deletion across applications. */
async function openWhole(name: string, peerPort?: number) {
  const file = (kind: string, content: string | Buffer) => {
    const path = join(folder, `${name}.${kind}`)
    writeFileSync(path, content)
    return path
  }
  peerPort ??= await freePort()
  const vault = await openVaultServer({
    env: {
      ORVANE_TAVRA_DB: join(folder, `${name}.sqlite`),
      ORVANE_TAVRA_ACCOUNTS_ORIGIN: 'https://accounts.example',
      ORVANE_TAVRA_V1_CSRF_KEY_FILE: file('csrf', randomBytes(32)),
      ORVANE_TAVRA_BACKCHANNEL_LISTEN: `127.0.0.1:${peerPort}`,
      ORVANE_TAVRA_BACKCHANNEL_TLS_CERT_FILE: file('cert', identity.cert),
      ORVANE_TAVRA_BACKCHANNEL_TLS_KEY_FILE: file('key', identity.key),
      ORVANE_TAVRA_BACKCHANNEL_CA_FILE: file('ca', identity.ca),
      ORVANE_TAVRA_BACKCHANNEL_MIREL_IDENTITY: 'DNS:mirel.example',
      ORVANE_TAVRA_MIREL_REDIRECT_URI: 'https://mirel.example/auth/callback',
    },
    folder: join(folder, name),
    deletion: {
      privateKey: generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
      kid: 'key-1',
      sealKey: randomBytes(32),
      coordinatorIdentity: 'deletions.accounts.example',
      mirel: { url: 'https://mirel.example/internal/v1/deletions', ...identity },
      peers: { 'mirel.example': 'mirel' },
    },
  })
  await once(vault.server.listen(0, '127.0.0.1'), 'listening')
  const { port } = vault.server.address() as AddressInfo
  return { ...vault, ports: [port, peerPort] }
}

/** Asks on a connection that is closed after the answer. */
async function answers({ ports: [port] }: { ports: number[] }) {
  const [response] = await once(get({ port, path: '/api/auth/config', agent: false }), 'response')
  return response.resume().statusCode === 200
}

const refuses = (port: number) =>
  once(connect(port, '127.0.0.1'), 'connect').then(
    () => false,
    (error) => error.code === 'ECONNREFUSED',
  )

/** Returns the timers that are started after this call and still run. The set stays up to date. */
function watchTimers() {
  const running = new Set<unknown>()
  for (const start of ['setInterval', 'setTimeout'] as const) {
    const original = globalThis[start]
    vi.spyOn(globalThis, start).mockImplementation(((...values: Parameters<typeof setTimeout>) => {
      const timer = original(...values)
      running.add(timer)
      return timer
    }) as never)
  }
  for (const end of ['clearInterval', 'clearTimeout'] as const) {
    const original = globalThis[end]
    vi.spyOn(globalThis, end).mockImplementation((timer) => {
      running.delete(timer)
      original(timer)
    })
  }
  return running
}

/** Returns the paths of the tests' files that this process has open. */
const openFiles = () =>
  readdirSync('/proc/self/fd').flatMap((descriptor) => {
    try {
      const path = readlinkSync(`/proc/self/fd/${descriptor}`)
      return path.startsWith(folder) ? [path] : []
    } catch {
      // The list also has the descriptor that read it, which is closed by now.
      return []
    }
  })

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
afterEach(() => {
  vi.restoreAllMocks()
})

it.runIf(process.platform === 'linux')(
  'closes one of two servers in a process, and leaves none of its timers, files and ports while the other serves on',
  async () => {
    const other = await openWhole('other')
    const filesBefore = openFiles()
    const timers = watchTimers()

    const one = await openWhole('one')
    expect(await answers(one)).toBe(true)
    expect(timers.size).toBeGreaterThan(2)
    expect(openFiles()).toContain(join(folder, 'one.sqlite'))
    await one.close()

    expect([...timers]).toEqual([])
    expect(openFiles()).toEqual(filesBefore)
    expect(await Promise.all(one.ports.map(refuses))).toEqual([true, true])

    expect(await answers(other)).toBe(true)
    await other.close()
  },
)

it.runIf(process.platform === 'linux')('closes what it had opened when a later step fails', async () => {
  const other = await openWhole('other')
  const filesBefore = openFiles()
  const timers = watchTimers()
  await expect(openWhole('one', other.ports[1])).rejects.toThrow('EADDRINUSE')
  expect([...timers]).toEqual([])
  expect(openFiles()).toEqual(filesBefore)
  await other.close()
})
