/**
 * The devices of one person write to one vault, each from what it saw last, over a network that loses answers and
 * delivers some requests long after the device gave them up. The server is the real one. The number of a run is the
 * seed of its random choices, so each run is the same every time.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { proofOf, startTestServer, type TestServer } from '../../../../apps/server/test/test-server.ts'
import { type HttpTransport, OrvaneTavraApi, reduceSyncChanges } from '../api/index.ts'
import { type ItemPayload, stampPayload } from '../item-types/index.ts'
import type { VaultRecord } from '../records/index.ts'
import { applySecretChange } from '../secret-rotation/index.ts'
import { wasmAdapter } from '../vault/core-module-adapter.ts'
import { type DecryptedItem, decryptItemRecords, VaultSession } from '../vault/index.ts'
import { newVaultId } from '../vault/vault-ids.ts'
import { detachConflictCopy, mergeConflictPayload } from './conflict-copy.ts'
import { deleteItemUnlessChanged, saveItemKeepingBoth } from './save-keeping-both.ts'

interface Device {
  /** What its screen shows, which may be old. */
  items: DecryptedItem[]
  isBusy: boolean
}

const SIDES = ['current', 'copy'] as const

let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

it('loses no text that was reported as saved, unless somebody who saw it replaced it', async () => {
  const happened = { conflictCopies: 0, merges: 0, refusedDeletions: 0, lateWrites: 0 }
  const runs = Array.from({ length: 200 }, async (_, run) => ({ run, lost: await playRun(run, happened) }))
  expect((await Promise.all(runs)).filter(({ lost }) => lost.length > 0)).toEqual([])
  // Everything that may go wrong did, and often.
  for (const times of Object.values(happened)) expect(times).toBeGreaterThan(30)
})

/** Lets the devices of one person write for a while, and returns the texts that were lost. */
async function playRun(run: number, happened: Record<string, number>): Promise<string[]> {
  const random = randomNumbers(run)
  const chance = (share: number) => random() < share
  const oneOf = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]

  const userId = `person-${run}`
  const vaultId = newVaultId('personal')
  const session = new VaultSession(userId, await wasmAdapter.randomKey('UserKey'), wasmAdapter)
  session.addWasmVaultKey(vaultId, await wasmAdapter.randomKey('VaultKey'))
  server.store.putVault(userId, vaultId, { id: vaultId, revision: 1 } as VaultRecord)
  const api = new OrvaneTavraApi({ baseUrl: server.url, userId, fetchImpl: badNetwork })
  const devices: Device[] = Array.from({ length: 2 + (run % 2) }, () => ({ items: [], isBusy: false }))
  const undelivered: (() => Promise<{ ok: boolean }>)[] = []

  let writtenTexts = 0
  const saved = new Set<string>()
  /** Texts that somebody saw and replaced, or may have replaced by a write that was reported as failed. */
  const replaced = new Set<string>()

  async function badNetwork(...[url, init]: Parameters<HttpTransport>) {
    async function deliver() {
      const response = await fetch(url, { ...init, headers: { ...init.headers, ...proofOf(userId) } })
      const answer = await response.json()
      return { ok: response.ok, status: response.status, json: async () => answer }
    }
    if (init.method === 'GET') return deliver()

    // While this write is on its way, another device writes, or a write arrives that its device had given up.
    const other = devices.find((device) => !device.isBusy)
    if (other && chance(0.3)) await act(other)
    const late = chance(0.3) && undelivered.shift()
    if (late && (await late()).ok) happened.lateWrites!++

    if (chance(0.1)) {
      undelivered.push(deliver)
      throw new TypeError('network error')
    }
    const response = await deliver()
    if (chance(0.15)) throw new TypeError('network error')
    return response
  }

  /** After a failure the person tries the same again, or gives up. */
  async function persist<Result>(write: () => Promise<Result>, endangered: string[]): Promise<Result | null> {
    try {
      return await write()
    } catch (error) {
      if (!(error instanceof TypeError)) throw error
      for (const text of endangered) replaced.add(text)
      return chance(0.6) ? persist(write, endangered) : null
    }
  }

  /** Returns whether the item itself has the payload now, and not a conflict copy. */
  async function save(item: DecryptedItem | null, edited: ItemPayload): Promise<boolean> {
    const previous = item?.payload ?? null
    const payload = stampPayload(edited, previous)
    const endangered = previous ? textsMissing(previous, payload) : []
    const existing = item?.record ?? null
    const result = await persist(() => saveItemKeepingBoth({ api, session, vaultId, existing, payload }), endangered)
    if (!result) return false

    for (const text of textsOf(payload)) saved.add(text)
    if (result.conflict) happened.conflictCopies!++
    else for (const text of endangered) replaced.add(text)
    return !result.conflict
  }

  async function remove({ record, payload }: DecryptedItem, keptElsewhere: ItemPayload = {}) {
    const endangered = textsMissing(payload, keptElsewhere)
    const result = await persist(() => deleteItemUnlessChanged({ api, session, existing: record }), endangered)
    if (result?.conflict) happened.refusedDeletions!++
    if (result?.deleted) for (const text of endangered) replaced.add(text)
  }

  async function settle(current: DecryptedItem, copy: DecryptedItem) {
    if (chance(0.2)) return save(copy, detachConflictCopy(copy.payload))
    const merged = mergeConflictPayload(current.payload, copy.payload, { title: oneOf(SIDES)!, notes: oneOf(SIDES)! })
    if (!(await save(current, merged))) return
    happened.merges!++
    await remove(copy, merged)
  }

  async function act(device: Device) {
    device.isBusy = true
    if (chance(0.4)) device.items = await readItems()
    const text = `text-${++writtenTexts}`
    const item = oneOf(device.items)
    const original = device.items.find(({ record }) => record.id === item?.payload.conflictOf)
    if (!item || chance(0.1)) await save(null, { type: 'login', title: text })
    else if (original && chance(0.7)) await settle(original, item)
    else if (chance(0.15)) await remove(item)
    else {
      const field = oneOf(['title', 'username', 'password', 'notes'])!
      await save(item, applySecretChange(item.payload, { ...item.payload, [field]: text }))
    }
    device.isBusy = false
  }

  async function readItems() {
    const { items } = reduceSyncChanges({}, (await api.sync()).changes)
    return decryptItemRecords(session, [...items.values()])
  }

  await save(null, { type: 'login', title: 'text-0' })
  const first = await readItems()
  for (const device of devices) device.items = first
  for (let step = 0; step < 6; step++) await act(oneOf(devices)!)

  const { changes } = await api.sync()
  const versions = changes.flatMap((change) => (change.entityType === 'item' ? change.record : []))
  const everWritten = textsOf(await decryptItemRecords(session, versions))
  const live = textsOf(await readItems())
  return [...saved].filter((text) => !everWritten.includes(text) || !(live.includes(text) || replaced.has(text)))
}

function textsOf(value: object): string[] {
  return JSON.stringify(value).match(/text-\d+/g) ?? []
}

/** The texts of one payload that the other lacks. */
function textsMissing(payload: ItemPayload, other: ItemPayload): string[] {
  return textsOf(payload).filter((text) => !textsOf(other).includes(text))
}

/** Numbers from 0 to 1, the same for the same seed (the mulberry32 generator). */
function randomNumbers(seed: number) {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}
