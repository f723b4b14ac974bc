import { AsyncLocalStorage } from 'node:async_hooks'
import { generateKeyPairSync, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, get, type Server } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { backChannelSettings } from '../test/back-channel-settings.ts'
import { aCertificateAuthority, type Identity } from '../test/certificates.ts'
import { freePort } from '../test/free-port.ts'
import { createReceiptWriter } from './agents/evidence/receipts/receipt-writer.ts'
import { aReceipt } from './agents/evidence/receipts/test/sample-receipts.ts'
import { immediate } from './database/transaction.ts'
import { openVaultServer, stopWithProcess, type VaultServer } from './open-server.ts'
import { receiptSignerFromEnv } from './settings/receipt-settings.ts'
import { CiphertextStore } from './store/ciphertext-store.ts'
import { aKeyBundle } from './store/test/records.ts'

const folder = mkdtempSync(join(tmpdir(), 'vaults-'))
let identity: Identity
beforeAll(async () => {
  const { issue } = await aCertificateAuthority()
  identity = await issue({ type: 'dns', value: 'localhost' })
})
afterAll(() => rmSync(folder, { recursive: true }))

/** Opens a server with all parts that start timers or listen: accounts, back channel, deletion across applications. */
async function openWhole(name: string, peerIdentity = identity) {
  const peerPort = await freePort()
  const own = mkdtempSync(join(folder, name))
  const vault = await openVaultServer({
    env: {
      ORVANE_TAVRA_DB: join(folder, `${name}.sqlite`),
      ...backChannelSettings(own, peerPort, peerIdentity),
    },
    folder: own,
    deletion: {
      privateKey: generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
      kid: 'key-1',
      sealKey: randomBytes(32),
      coordinatorIdentity: 'deletions.accounts.example',
      mirel: { url: 'https://mirel.example/internal/v1/deletions', ...identity },
      peers: { 'mirel.example': 'mirel' },
    },
  })
  return { ...vault, peerPort }
}

/** Opens a server and lets everybody in. */
async function startWhole(name: string) {
  const vault = await openWhole(name)
  await vault.letPeersIn()
  return { ...vault, ports: [await portOf(vault.server), vault.peerPort] }
}

async function portOf(server: Server) {
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return (server.address() as AddressInfo).port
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

/** Returns the timers that the test starts after this call and that still run. The set stays up to date. */
function watchTimers() {
  const running = new Set<unknown>()
  // The timers of a server that was there before start others now and then.
  const isOfTest = new AsyncLocalStorage<boolean>()
  isOfTest.enterWith(true)
  for (const start of ['setInterval', 'setTimeout'] as const) {
    const original = globalThis[start]
    vi.spyOn(globalThis, start).mockImplementation(((run: () => void, ms?: number) => {
      const timer = original(() => {
        if (start === 'setTimeout') running.delete(timer)
        run()
      }, ms)
      if (isOfTest.getStore()) running.add(timer)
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
    const other = await startWhole('other')
    const filesBefore = openFiles()
    const timers = watchTimers()

    const one = await startWhole('one')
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
  const filesBefore = openFiles()
  const timers = watchTimers()
  await expect(openWhole('one', { ...identity, cert: 'no certificate' })).rejects.toThrow('PEM')
  expect([...timers]).toEqual([])
  expect(openFiles()).toEqual(filesBefore)
})

it('ends its own work first, and tells the vault of its end while the front still answers the last request', async () => {
  const timers = watchTimers()
  const vault = await openWhole('behind a front')
  expect(await refuses(vault.peerPort)).toBe(true)
  await vault.letPeersIn()
  expect(await refuses(vault.peerPort)).toBe(false)

  const signals = vi.spyOn(process, 'once').mockReturnThis()
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never)
  const front = createServer()
  stopWithProcess(vault, front)
  const port = await portOf(front)
  const asked = get({ port, path: '/healthz', agent: false })
  const [request, response] = await once(front, 'request')

  const workers = [...timers]
  const [, stop] = signals.mock.calls.find(([signal]) => signal === 'SIGTERM')!
  stop()
  // Only the sweep of expired rows still runs. It ends with the database.
  expect(workers.filter((timer) => timers.has(timer))).toHaveLength(1)
  await once(vault.server, 'close')
  vault.server.emit('request', request, response)
  const [answer] = await once(asked, 'response')
  expect(answer.resume().statusCode).toBe(204)
  await expect.poll(() => exit).toHaveBeenCalledWith(0)
  expect([...timers]).toEqual([])
})

describe('with a store that the host has opened', () => {
  const env = { ORVANE_TAVRA_AUTH: 'dev-token', NODE_ENV: 'test', ORVANE_TAVRA_API_TOKEN: 'secret' }
  const body = JSON.stringify({ record: aKeyBundle() })
  let store: CiphertextStore
  let vault: VaultServer
  beforeEach(async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    store = new CiphertextStore()
    vault = await openVaultServer({ env, store })
  })

  /** Sends a save to `front` except for its last character. */
  async function beginSave(front: Server) {
    const client = connect(await portOf(front), '127.0.0.1').on('error', () => {})
    client.write(`PUT /api/key-bundle HTTP/1.1\r\nhost: a\r\ncontent-length: ${body.length}\r\n`)
    client.write(`authorization: Bearer secret\r\nx-orvane-tavra-user: ada\r\n\r\n${body.slice(0, -1)}`)
    await once(vault.server, 'request')
    return client
  }

  /** Another server, which hands the vault its requests. */
  function aFront() {
    const front = createServer((request, response) => vault.server.emit('request', request, response))
    onTestFinished(() => void front.close())
    return front
  }

  it.each([
    ['of its own', () => vault.server, () => {}],
    ['of its own, though the host has already closed the server', () => vault.server, () => vault.server.close()],
    ['that another server has handed over', aFront, () => {}],
  ])('closes the store only after an open request %s', async (_about, front, prepare) => {
    const client = await beginSave(front())
    prepare()
    const closed = [vault.close(), vault.close()]
    const first = await Promise.race([...closed, new Promise((resolve) => setTimeout(resolve, 100, 'waits'))])
    expect([first, store.db.isOpen]).toEqual(['waits', true])

    client.end(body.slice(-1))
    expect(await text(client)).toMatch(/^HTTP\/1.1 200 /)
    await Promise.all(closed)
    expect(store.db.isOpen).toBe(false)
  })

  it.each([
    ['of its own', () => vault.server],
    ['that another server has handed over', aFront],
  ])('waits for eight seconds at most for a request %s', async (_about, front) => {
    const client = await beginSave(front())
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const closed = vault.close()
    vi.advanceTimersByTime(8000)
    vi.useRealTimers()
    await Promise.all([closed, once(client, 'close')])
    expect(store.db.isOpen).toBe(false)
  })

  function receiptKey(keyId: string) {
    const file = join(folder, `${keyId}.pem`)
    writeFileSync(file, generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }))
    return { ...env, ORVANE_TAVRA_RECEIPT_SIGNING_KEY_FILE: file, ORVANE_TAVRA_RECEIPT_KEY_ID: keyId }
  }

  it('signs receipts with the key that the settings name', async () => {
    const signing = await openVaultServer({ env: receiptKey('key-1'), store: new CiphertextStore() })
    const answer = await fetch(`http://127.0.0.1:${await portOf(signing.server)}/api/agent/v1/receipt-keys`)
    expect(await answer.json()).toMatchObject({ keys: [{ keyId: 'key-1' }] })
    await Promise.all([signing.close(), vault.close()])
  })

  it('refuses another key than the one that has signed the receipts in the store', async () => {
    const known = receiptKey('known')
    const writeReceipt = createReceiptWriter({ receipts: store, signer: receiptSignerFromEnv(known) })
    for (const id of ['one', 'two']) immediate(store.db, () => writeReceipt(aReceipt(id)))
    store.db.exec("UPDATE vault_agent_receipts SET record_json = 'damaged' WHERE id = 'two'")

    await expect(openVaultServer({ env: receiptKey('other'), store })).rejects.toThrow("isn't the key that has signed")
    await expect(openVaultServer({ env: known, store })).resolves.toBeDefined()
    await vault.close()
  })

  it('leaves the store to the host when a setting is wrong', async () => {
    await expect(openVaultServer({ env: { ...env, PORT: 'no port' }, store })).rejects.toThrow('PORT')
    expect(store.db.isOpen).toBe(true)
    await vault.close()
  })
})
