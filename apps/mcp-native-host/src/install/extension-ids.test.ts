/*
 * Checks how extension ids are merged, refused and derived from a public key. The merging and
 * hashing tests are plain calls, while the last one takes a single manifest path through three
 * states in turn: no file, an empty key and a real key.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { aHome } from '../../test/a-home.ts'
import {
  bundledExtensionId,
  CHROME_WEB_STORE_EXTENSION_ID,
  extensionIdFromKey,
  resolveExtensionIds,
} from './extension-ids.ts'

const [BUNDLED, EARLIER, GIVEN, OTHER] = ['a', 'b', 'c', 'd'].map((letter) => letter.repeat(32)) as [
  string,
  string,
  string,
  string,
]

it('ids from the source tree, the store, the configuration and the arguments are allowed, each once', () => {
  const argv = [`--extension-id=${GIVEN}, ${EARLIER},`, '--port=9000', `--extension-id=${OTHER}`]
  // A Set keeps the first place of each id, so EARLIER stays ahead of GIVEN although the arguments
  // name it again later. The trailing comma yields an empty piece, which is dropped.
  expect(resolveExtensionIds({ argv, bundledId: BUNDLED, existingIds: [EARLIER, BUNDLED] })).toEqual([
    BUNDLED,
    CHROME_WEB_STORE_EXTENSION_ID,
    EARLIER,
    GIVEN,
    OTHER,
  ])
})

it.each([
  [{ existingIds: 'abc' }, 'Existing extensionIds are invalid'],
  [{ existingIds: [GIVEN, `${GIVEN}\n`] }, 'Existing extensionIds are invalid'],
  [
    { argv: ['--extension-id=https://example.com'] },
    'Not an extension id: https://example.com (expected 32 letters a-p)',
  ],
])('refuses %j', (sources, message) => {
  expect(() => resolveExtensionIds(sources)).toThrow(message)
})

it('the id for the store belongs to no public key', () => {
  const text = Buffer.from('orvane-tavra/companion-extension/not-published-yet')
  expect(extensionIdFromKey(text.toString('base64'))).toBe(CHROME_WEB_STORE_EXTENSION_ID)
})

it('the id of the extension beside the host comes from the key in its manifest', async () => {
  const manifest = join(await aHome(), 'manifest.json')
  expect(await bundledExtensionId(manifest)).toBeNull()
  await writeFile(manifest, '{ "key": "" }')
  expect(await bundledExtensionId(manifest)).toBeNull()
  // Each of the first 32 hex digits of the SHA-256 becomes a letter, from 0 as a to f as p: a
  // digest that starts with 0b73 gives an id that starts with alhd.
  await writeFile(manifest, JSON.stringify({ key: Buffer.from('a public key').toString('base64') }))
  // printf 'a public key' | sha256sum | head -c 32 | tr 0-9a-f a-p
  expect(await bundledExtensionId(manifest)).toBe('alhdeipkadijhameiomahmnhdlgcfhpd')
})
