/*
 * Feeds invented change feeds to the vault watermark and checks its answers, its `faulted` state
 * and the exact text of its file. Tests get a store over a file in their own folder, and a second
 * watermark over the same `transact` stands in for a restart, because it starts with nothing but
 * the file. All refusals carry the same error, so `faulted` tells the two sorts apart: a malformed
 * feed is turned away and the watermark goes on, while older data, a damaged file or a failed
 * write stops that instance.
 */
import { createHash } from 'node:crypto'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createDurableRowsStore, type Transact } from '@orvane-tavra/durable-rows'
import type { ItemRecord, SyncChange } from '@orvane-tavra/web-core/records'
import { expect, it, vi } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import { hasForgottenKeys, type ItemKeys, numberOf } from './item-key-rows.ts'
import { createDesktopVaultFreshness, createRenewableFreshness } from './vault-freshness.ts'

/**
 * `toEqual` compares errors by their message and not by identity, so one constant can stand for
 * every refusal.
 */
const UNAVAILABLE = new Error('Vault freshness unavailable.')
const OWNER = 'acct-ada'

/**
 * Both envelopes are the same object, so `ciphertext` counts twice in the size of a record.
 * Another `ciphertext` under the same `revision` gives a record with another digest, which is how
 * the tests forge altered contents.
 */
function anItem(id: string, revision: number, ciphertext = 'c2VhbGVk', userId = OWNER): ItemRecord {
  const envelope = { version: 1, algorithm: 1, nonce: 'bm9uY2U=', ciphertext } as const
  const keys = { encryptedItemKey: envelope, encryptedPayload: envelope }
  return { kind: 'item', id, vaultId: 'personal', userId, revision, ...keys, deleted: false }
}

/**
 * Id and revision stand both in the change and in its record, and a feed in which they differ is
 * refused. The cases further down break this by overriding one side.
 */
function aChange(record: ItemRecord): SyncChange {
  return { seq: 1, entityType: 'item', entityId: record.id, revision: record.revision, record }
}

const aFeed = (...records: ItemRecord[]) => ({ changes: records.map(aChange) })

/**
 * Without `text` the file doesn't exist yet. `transact` is handed out too, so that a test can
 * start another watermark over the same file.
 */
async function aWatermark({ text }: { text?: string } = {}) {
  const file = join(await aFolder(), 'shield-freshness.json')
  if (text !== undefined) await writeFile(file, text)
  const transact = createDurableRowsStore({ file })
  return { file, transact, freshness: createDesktopVaultFreshness({ transact }) }
}

it('remembers every record of the first feed by revision and digest', async () => {
  const { file, freshness } = await aWatermark()
  const keyBundle = { userId: OWNER, revision: 2, kdf: { memoryKiB: 1 } }
  const vault = { userId: OWNER, revision: 1, id: '__system' }
  const changes = [
    { entityType: 'userKeyBundle', entityId: OWNER, revision: 2, record: keyBundle },
    { entityType: 'vault', entityId: '__system', revision: 1, record: vault },
  ]
  expect(await freshness.validateSnapshot(OWNER, { changes: changes as SyncChange[] })).toBe(true)

  // The digest is taken of JSON without spaces whose members are sorted at every level, so the key
  // bundle written as `userId, revision, kdf` is hashed as `kdf, revision, userId`.
  const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')
  const records = {
    'userKeyBundle:acct-ada': { revision: 2, hash: sha256('{"kdf":{"memoryKiB":1},"revision":2,"userId":"acct-ada"}') },
    'vault:__system': { revision: 1, hash: sha256('{"id":"__system","revision":1,"userId":"acct-ada"}') },
  }
  // Compares the raw text, so a change to the stored format fails here even if it could still be
  // read back.
  expect(await readFile(file, 'utf8')).toBe(JSON.stringify([{ ownerId: OWNER, records }]))
})

it('accepts what is new or the same, whatever the order of its members', async () => {
  const { transact, freshness } = await aWatermark()
  await freshness.validateSnapshot(OWNER, aFeed(anItem('a', 3), anItem('b', 1)))
  // Reverses the outer members only. The digest has to come out the same, or this would count as
  // other contents under revision 3.
  const reordered = Object.fromEntries(Object.entries(anItem('a', 3)).toReversed()) as unknown as ItemRecord
  // `b` comes twice, and its highest revision counts. When the second watermark reads the same
  // feed, the file already holds `b` at 2, and the leading `b` at 1 isn't taken for a step back.
  const next = aFeed(anItem('b', 1), anItem('b', 2, 'bmV3'), reordered, anItem('c', 7))
  expect(await freshness.validateSnapshot(OWNER, next)).toBe(true)
  // Another watermark knows nothing but the file.
  expect(await createDesktopVaultFreshness({ transact }).validateSnapshot(OWNER, next)).toBe(true)
})

const SEEN = [anItem('a', 4), anItem('b', 1)]

it.each([
  ['an older revision', [anItem('a', 3), anItem('b', 1)]],
  ['a feed without a record that was there', [anItem('a', 4)]],
  ['another record under the same revision', [anItem('a', 4, 'b3RoZXI='), anItem('b', 1)]],
])('refuses %s, then everything, and older data also after a restart', async (_what, stale) => {
  // Each case breaks one rule against `SEEN`: `a` falls from 4 to 3, `b` is gone, or `a` stays at
  // 4 with another digest.
  const { file, transact, freshness } = await aWatermark()
  await freshness.validateSnapshot(OWNER, aFeed(...SEEN))
  const stored = await readFile(file, 'utf8')

  await expect(freshness.validateSnapshot(OWNER, aFeed(...stale))).rejects.toEqual(UNAVAILABLE)
  expect(freshness.faulted).toBe(true)
  // This feed was fine a moment ago. It is refused because the instance has stopped, and it has
  // stopped for every account, as the next line shows with an owner who was never seen.
  await expect(freshness.validateSnapshot(OWNER, aFeed(...SEEN))).rejects.toEqual(UNAVAILABLE)
  await expect(freshness.validateSnapshot('acct-bob', aFeed())).rejects.toEqual(UNAVAILABLE)

  // The stale feed stops this instance as well, so the good feed after it needs yet another one.
  const restarted = createDesktopVaultFreshness({ transact })
  await expect(restarted.validateSnapshot(OWNER, aFeed(...stale))).rejects.toEqual(UNAVAILABLE)
  expect(await createDesktopVaultFreshness({ transact }).validateSnapshot(OWNER, aFeed(...SEEN))).toBe(true)
  // `moveOn` throws before it replaces the owner's records, so nothing of the stale feed reaches
  // the file.
  expect(await readFile(file, 'utf8')).toBe(stored)
})

/**
 * `nested(2)` is `[[1]]`: one array for each level around a 1.
 */
const nested = (levels: number): unknown => (levels === 0 ? 1 : [nested(levels - 1)])
const change = aChange(anItem('a', 4))

// These feeds are refused by their form, before they are compared with the rows, which is why the
// watermark goes on. Some begin with a valid change, since one bad change spoils the whole feed.
// Revisions 6 and 5 are both above the stored 4, so only their order is wrong. In the last case a
// record has 2 × 500,000 characters of ciphertext, about a million, and only the 17 of them
// together pass 16 MB.
it.each<[string, unknown]>([
  ['no list of changes', {}],
  ['a change without a record', [{ ...change, record: null }]],
  ['a record of somebody else', [aChange(anItem('a', 4, '', 'acct-bob'))]],
  ['a change that names another revision than its record', [{ ...change, revision: 5 }]],
  ['a change that names another record', [{ ...change, entityId: 'b' }]],
  ['a revision that is no number', [aChange(anItem('a', '5' as never))]],
  ['an id that no client makes', [change, aChange(anItem('a:b', 4))]],
  ['a kind of record that doesn’t exist', [change, { ...change, entityType: 'agent' }]],
  ['a key bundle of another account', [change, { ...change, entityType: 'userKeyBundle' }]],
  ['a record of over a megabyte', [aChange(anItem('a', 5, 'x'.repeat(2 ** 20)))]],
  ['a record of too many levels', [aChange(Object.assign(anItem('a', 5), { more: nested(40) }))]],
  ['a record of too many parts', [aChange(Object.assign(anItem('a', 5), { more: Array(1000).fill(0) }))]],
  ['a record that goes back within the feed', [aChange(anItem('a', 6)), aChange(anItem('a', 5))]],
  ['a revision with two contents', [aChange(anItem('a', 5, 'eA==')), aChange(anItem('a', 5, 'eQ=='))]],
  ['more than 10,000 changes', Array(10_001).fill(change)],
  [
    'more than 16 MB',
    [change, ...Array.from({ length: 17 }, (_, n) => aChange(anItem(`a${n}`, 1, 'x'.repeat(500_000))))],
  ],
])('refuses a feed with %s, and goes on', async (_what, changes) => {
  const { freshness } = await aWatermark()
  await freshness.validateSnapshot(OWNER, aFeed(anItem('a', 4)))
  await expect(freshness.validateSnapshot(OWNER, { changes } as never)).rejects.toEqual(UNAVAILABLE)
  expect(freshness.faulted).toBe(false)
  // The refused feed has left no trace: the stored revision 4 is still the one to match.
  expect(await freshness.validateSnapshot(OWNER, aFeed(anItem('a', 4)))).toBe(true)
})

it('adds a written record to what it has seen, and keeps a newer one', async () => {
  const { freshness } = await aWatermark()
  await freshness.validateSnapshot(OWNER, aFeed(...SEEN))
  expect(await freshness.acknowledgeRecord(OWNER, anItem('a', 5))).toBe(true)
  // Revision 2 is below the 5 that was just remembered, so `addRecord` drops it and the call still
  // succeeds. An answer that comes late is no sign of older data.
  expect(await freshness.acknowledgeRecord(OWNER, anItem('a', 2, 'b2xk'))).toBe(true)
  // An unknown record counts as revision 0 in that comparison, so any first revision is added.
  expect(await freshness.acknowledgeRecord(OWNER, anItem('c', 1))).toBe(true)
  expect(await freshness.validateSnapshot(OWNER, aFeed(anItem('a', 5), anItem('b', 1), anItem('c', 1)))).toBe(true)

  // An equal revision isn't dropped like an older one. `addRecord` keeps 1 ≥ 1, and so `moveOn`
  // gets to see the other digest and throws. With a strict comparison this would pass unnoticed.
  await expect(freshness.acknowledgeRecord(OWNER, anItem('c', 1, 'b3RoZXI='))).rejects.toEqual(UNAVAILABLE)
  expect(freshness.faulted).toBe(true)
})

const HASH = 'a'.repeat(64)
/**
 * Valid by default, so that each case below breaks a single rule.
 */
const row = (ownerId: string, records: unknown = { 'item:a': { revision: 1, hash: HASH } }) => ({ ownerId, records })

// The 101 owners have no records, so only their number is wrong. An empty list of records has no
// entry that could fail a check, and is caught only because arrays are ruled out beforehand.
it.each([
  ['half an array', '[{'],
  ['an owner twice', JSON.stringify([row('ada'), row('ada')])],
  ['101 owners', JSON.stringify(Array.from({ length: 101 }, (_, n) => row(`owner-${n}`, {})))],
  ['a row with another field', JSON.stringify([{ ...row('ada'), more: 1 }])],
  ['an entry with another field', JSON.stringify([row('ada', { 'item:a': { revision: 1, hash: HASH, more: 1 } })])],
  ['another kind of record', JSON.stringify([row('ada', { 'agent:a': { revision: 1, hash: HASH } })])],
  ['a digest in capitals', JSON.stringify([row('ada', { 'item:a': { revision: 1, hash: 'A'.repeat(64) } })])],
  ['a revision 0', JSON.stringify([row('ada', { 'item:a': { revision: 0, hash: HASH } })])],
  ['no entry', JSON.stringify([row('ada', { 'item:a': null })])],
  ['a list of records', JSON.stringify([row('ada', [])])],
])('stops at a file with %s, and leaves it as it is', async (_what, text) => {
  const { file, freshness } = await aWatermark({ text })
  // The feed is empty and its owner isn't in the file, so the refusal can come from the file
  // alone.
  await expect(freshness.validateSnapshot(OWNER, aFeed())).rejects.toEqual(UNAVAILABLE)
  expect(freshness.faulted).toBe(true)
  expect(await readFile(file, 'utf8')).toBe(text)
})

it('has room for 7,000 records, and lets others work while it digests them', async () => {
  const { freshness } = await aWatermark()
  // An entry for a UUID at revision 1 takes 133 bytes with its comma, so 7,000 of them need about
  // 931,000 of the 1,048,576 bytes.
  const ids = Array.from({ length: 7000 }, () => crypto.randomUUID())
  const turns = vi.fn()
  // The callback runs only when the thread is free, so digesting everything in one go would hold
  // it back until the end.
  const others = setInterval(turns, 1)
  expect(await freshness.validateSnapshot(OWNER, aFeed(...ids.map((id) => anItem(id, 1))))).toBe(true)
  clearInterval(others)
  expect(turns.mock.calls.length).toBeGreaterThan(2)

  // Another 1,000 entries bring the file to about 1,064,000 bytes. The 8,000 records are still
  // below the limit of 10,000, so it is the size that refuses them, and it counts for all owners
  // together.
  const more = Array.from({ length: 1000 }, () => anItem(crypto.randomUUID(), 1))
  await expect(freshness.validateSnapshot('acct-bob', aFeed(...more))).rejects.toEqual(UNAVAILABLE)
})

it('remembers the keys of 6,000 items too, and that it has forgotten them once records need the room', async () => {
  const { transact, freshness } = await aWatermark()
  const ids = Array.from({ length: 6000 }, () => crypto.randomUUID())
  const feed = aFeed(...ids.map((id) => anItem(id, 1)))
  // UUIDs begin with a hexadecimal digit, so about half sort below `'8'` and get two keys, and the
  // rest get only the old one. Both lengths of list have to survive the file.
  const keysOf = (id: string) => [numberOf(`new key of ${id}`), numberOf(`old key of ${id}`)].slice(id < '8' ? 0 : 1)
  const itemKeys: ItemKeys = new Map(ids.map((id) => [numberOf(id), keysOf(id)]))
  await freshness.validateSnapshot(OWNER, feed, itemKeys)

  // The empty map brings no keys of its own and is filled with what was remembered before. Through
  // a new watermark, that can only come from the file.
  async function readAgain(records = feed) {
    const read: ItemKeys = new Map()
    await createDesktopVaultFreshness({ transact }).validateSnapshot(OWNER, records, read)
    return read
  }
  const read = await readAgain()
  expect(read).toEqual(itemKeys)
  expect(hasForgottenKeys(read)).toBe(false)

  // The 6,000 items take about 798,000 bytes and these 1,500 some 164,000 more. The records still
  // fit, but under 87,000 bytes remain for the keys, so `write` gives up the keys and keeps the
  // records.
  const deletions = Array.from({ length: 1500 }, (_, n) => anItem(`invented-${n}`, 1))
  const full = { changes: [...feed.changes, ...deletions.map(aChange)] }
  // This pass makes the file outgrow its limit. The next one finds the keys forgotten.
  await readAgain(full)
  expect(hasForgottenKeys(await readAgain(full))).toBe(true)
})

it('takes everything in the order in which it came, and no more than 16 at once', async () => {
  const { freshness } = await aWatermark()
  const others = Array.from({ length: 3000 }, (_, n) => anItem(`other-${n}`, 1))
  // The feed takes much longer to digest than the records. If one of them overtook it, it would look stale.
  const accepted = [freshness.validateSnapshot(OWNER, aFeed(anItem('a', 1), ...others))]
  // Nothing is awaited here, so the feed and the 15 records with revisions 2 to 16 all wait at
  // once and fill the 16 places.
  for (let revision = 2; revision <= 16; revision++) {
    accepted.push(freshness.acknowledgeRecord(OWNER, anItem('a', revision)))
  }
  expect(freshness.pending).toBe(16)
  // A full queue turns away the newcomer only. The 16 before it complete, and the watermark hasn't
  // stopped.
  await expect(freshness.acknowledgeRecord(OWNER, anItem('a', 17))).rejects.toEqual(UNAVAILABLE)
  expect(await Promise.all(accepted)).toEqual(Array(16).fill(true))
  expect(freshness).toMatchObject({ pending: 0, faulted: false })
})

it('goes on after a full disk and after older data, and has forgotten nothing', async () => {
  const { transact } = await aWatermark()
  const fragile = vi.fn<Transact>(transact)
  const freshness = createRenewableFreshness({ transact: fragile })
  await freshness.validateSnapshot(OWNER, aFeed(anItem('a', 2)))
  // Fails a single call before it reaches the store, so the file still holds revision 2 and later
  // calls work again.
  fragile.mockRejectedValueOnce(new Error('ENOSPC'))
  await expect(freshness.acknowledgeRecord(OWNER, anItem('a', 3))).rejects.toEqual(UNAVAILABLE)
  // The failed write has stopped the watermark inside, and this call gets a new one that reads the
  // file.
  expect(await freshness.acknowledgeRecord(OWNER, anItem('a', 3))).toBe(true)

  // The first refusal stops the watermark. The second comes from its replacement, which knows
  // revision 3 from the file alone.
  for (let time = 0; time < 2; time++) {
    await expect(freshness.validateSnapshot(OWNER, aFeed(anItem('a', 2)))).rejects.toEqual(UNAVAILABLE)
  }
  expect(await freshness.validateSnapshot(OWNER, aFeed(anItem('a', 3)))).toBe(true)
})

it.each([{ transact: undefined }, { maxPending: 17 }, { maxBytes: 2 ** 20 + 1 }, { maxBytes: 0.5 }])(
  'refuses the options %j',
  async (options) => {
    const { transact } = await aWatermark()
    // The options are spread last, so `transact: undefined` takes away the working one. The error
    // is thrown on creation, before any file is read.
    const create = () => createDesktopVaultFreshness({ transact, ...options } as { transact: Transact })
    expect(create).toThrow(new TypeError('Trusted freshness transaction required'))
  },
)
