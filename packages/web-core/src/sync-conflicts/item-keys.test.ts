/*
 * Checks what followItemKey makes of the keys of an item's records, written in short: "a1 b2" is
 * key a at revision 1, then key b at revision 2. recordsOf turns such a text into records, and
 * follow passes them on one by one, handing the keys remembered after one record to the next call.
 */
import { expect, it } from 'vitest'
import type { LiveItemRecord } from '../records/index.ts'
import { followItemKey, type ItemKeyState, type SeenItemKeys } from './item-keys.ts'

/** Knows a key by its letter. The newest key of the vault doesn't open `x`. */
const session = {
  // The place in "xabc" is the number: x is 0, a is 1, b is 2. An empty text counts as x and gets
  // 0 too.
  numberItemKeys: async (_item: unknown, sealedKeys: readonly string[]) =>
    sealedKeys.map((sealed) => 'xabc'.indexOf(sealed.at(-1) ?? 'x')),
}

/** The records of an item, each as the letter of its key and its revision. */
function recordsOf(versions: string): LiveItemRecord[] {
  return versions.split(' ').map((version) => {
    const nonce = 'n'.repeat(16)
    const encryptedItemKey = { version: 1, algorithm: 1, nonce, ciphertext: version[0]!.repeat(64) } as const
    return { revision: Number(version.slice(1)), encryptedItemKey, deleted: false } as LiveItemRecord
  })
}

/** Lets a device see one version after another, and returns what it thinks of the last. */
async function follow(versions: string, seen: SeenItemKeys = []) {
  let state: ItemKeyState | undefined
  for (const record of recordsOf(versions)) ({ state, seen } = await followItemKey(session, seen, record))
  return { state, seen }
}

// In "a1 b2 a9", b2 makes a a replaced key, so a9 is older despite its higher revision. It doesn't
// become the newest key either, which is why b2 is still known afterwards.
it.each<[ItemKeyState, string, string]>([
  ['known', 'the same version once more', 'a1 a1'],
  ['known', 'an edit', 'a1 a2 a3'],
  ['known', 'an earlier version, since nobody has lost the item', 'a3 a1'],
  ['new', 'the new key of an item that was taken back', 'a1 b2'],
  ['new', 'an item that got a new key with its vault', 'x1 a2'],
  ['older', 'a later revision under the old key', 'a1 b2 a9'],
  ['older', 'the same once more', 'a1 b2 a9 a9'],
  ['older', 'the key before the last one', 'a1 b2 c3 a9'],
  ['doubtful', 'another key with the revision that it has seen', 'b2 a2'],
  ['older', 'a key of the vault from before', 'a2 x9'],
  ['known', 'the newest version again after an older one', 'a1 b2 a9 b2'],
])('takes for %s: %s', async (state, _what, versions) => {
  expect((await follow(versions)).state).toBe(state)
})

it('learns from the versions in the feed which keys were replaced while the device was away', async () => {
  const versions = recordsOf('a1 a2 b3 c4')
  const { seen } = await follow('a1')
  // Revisions 2 and 3 lie between the a1 that was seen and c4, so b is remembered as replaced.
  // Without `versions`, b9 would pass for a new key below.
  const away = await followItemKey(session, seen, versions.at(-1)!, versions)
  expect(away.state).toBe('new')
  expect(await follow('b9', away.seen)).toMatchObject({ state: 'older' })
  const first = await followItemKey(session, [], recordsOf('b9')[0]!, versions)
  expect(first.state).toBe('older')
})

it('still knows a replaced key after the person has accepted older data', async () => {
  const [, ...replaced] = (await follow('a1 b2')).seen
  // The empty first text stands for accepted older data. Key a is still among the replaced ones,
  // so a1 is doubtful and not new, even when it is seen again.
  const accepted = await follow('a1', ['', ...replaced])
  expect(accepted.state).toBe('doubtful')
  expect((await follow('a1', accepted.seen)).state).toBe('doubtful')
  expect((await follow('c2', accepted.seen)).state).toBe('new')
  expect((await follow('c2 a3', accepted.seen)).state).toBe('older')
})
