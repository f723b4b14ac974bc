/*
 * Checks how a link in the address is read, and how an opened vault follows it once. The table
 * calls `readDeepLink` with bare queries. The other tests go through `aPage`, whose location,
 * history and `openItem` stand in for the browser, and which builds one `deepLinkQuery` per page.
 * Its `changed` then plays each change of the view against that same page.
 */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { expect, it, vi } from 'vitest'
import { deepLinkQuery, readDeepLink } from './deep-link.ts'

it.each([
  ['an import, whatever else is there', '?new=card&import', { kind: 'import' }],
  ['a new item', '?new=api_secret&item=abc', { kind: 'new', type: 'api_secret' }],
  ['a new one-time code', 'new=one_time_code', { kind: 'new', type: 'one_time_code' }],
  ['no item beside a type that nobody knows', '?new=wallet&item=abc', null],
  ['no type by a name that every object has', '?new=constructor', null],
  ['an item, its id as given', '?item=%20abc', { kind: 'item', id: ' abc' }],
  ['no item without an id', '?item=%20', null],
  ['nothing in another query', '?utm=item', null],
])('reads %s', (_case, query, link) => {
  expect(readDeepLink(query)).toEqual(link)
})

/** A page at an address. Its items have the ids `abc` and `def`. */
function aPage(path: string) {
  const location = new URL(path, 'https://vault.example')
  const items = ['abc', 'def'].map((id) => ({ record: { id } })) as DecryptedItem[]
  const openItem = vi.fn()
  // Writes the new address back to the location, as a browser would, so that a later `changed`
  // reads the address without the link.
  const replaceState = vi.fn((_state: unknown, _title: string, next: string | URL | null | undefined) => {
    location.href = String(next)
  })
  const query = deepLinkQuery()
  const changed = (ready: boolean) =>
    query({ ready, items, location, history: { state: 'kept', replaceState }, openItem })
  return { location, openItem, replaceState, changed }
}

it('waits for the open vault, and follows the address once', () => {
  const { location, openItem, replaceState, changed } = aPage('/app?new=card&utm=x#top')
  // A call before the vault is open must not use up the link, or the next one would find it
  // already followed.
  changed(false)
  expect(openItem).not.toHaveBeenCalled()

  changed(true)
  expect(openItem.mock.calls).toEqual([['__new__', 'card']])
  expect(location.href).toBe('https://vault.example/app?utm=x#top')
  expect(replaceState.mock.lastCall?.[0]).toBe('kept')

  // Puts a fresh link into the address, so that only the memory of the first one can keep
  // `openItem` from a second call.
  location.search = '?import'
  changed(true)
  expect(openItem).toHaveBeenCalledOnce()
})

it.each([
  ['an import', '/?import=1', [['__import__']], '/'],
  ['an item', '/?item=def', [['def']], '/'],
  ['no item that the vault lacks', '/?item=ghi#top', [], '/#top'],
  ['nothing for an unknown type', '/?new=wallet&item=abc', [], '/'],
])('opens %s, and clears the address', (_case, path, opened, left) => {
  const { location, openItem, changed } = aPage(path)
  changed(true)
  expect(openItem.mock.calls).toEqual(opened)
  expect(location.href).toBe(`https://vault.example${left}`)
})

it('leaves any other address alone', () => {
  // Taking parameters out writes the whole query anew, which would turn `%20` into `+`. Without a
  // link of ours the address must not be touched.
  const { replaceState, changed } = aPage('/?q=a%20b')
  changed(true)
  expect(replaceState).not.toHaveBeenCalled()
})
