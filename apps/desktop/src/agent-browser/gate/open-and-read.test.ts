/*
 * Opens and reads pages of a played shop through the gate, and checks what the agent is told, what
 * the owner is asked and which rows are recorded. Each test starts a session of its own with
 * aSession, which takes the pages by path, then the grant, then services to replace. Calls of the
 * agent, answers of the owner and moves that the page makes by itself are then played in turn.
 * Their order counts, since a yes is used up by the call that fetches it.
 */
import { expect, it } from 'vitest'
import { aSession } from '../test/a-session.ts'
import { loginPage, SHOP } from '../test/played-forms.ts'

const shop = { title: 'Shop', text: 'Welcome', elements: { e1: { label: 'Cart' } } }

it('opens a page on a named site and reads it', async () => {
  const { open, read, rows } = await aSession({ '/': shop })
  expect(await open('/')).toEqual({ ok: true, url: `${SHOP}/`, title: 'Shop' })
  expect(await read()).toEqual({
    ok: true,
    url: `${SHOP}/`,
    title: 'Shop',
    text: 'Welcome',
    elements: [{ id: 'e1', tag: 'button', label: 'Cart' }],
    truncated: false,
  })
  expect(rows()).toEqual(['shop.example read allowed', 'shop.example read allowed'])
})

const badAddress = { code: 'BAD_REQUEST', message: 'url must be an https address' }
const elsewhere = (site: string) => ({ code: 'SITE_NOT_ALLOWED', site })

// The long address is SHOP, a slash and as many letters as make 2049 characters, one more than
// MAX_ADDRESS lets through. The bad addresses fail in readAddress, before there is a site to name.
// The last one parses and fails only at isAllowedUrl, so its refusal carries the site.
it.each([
  ['an address without encryption', 'http://shop.example/', badAddress],
  ['an address with a user name', 'https://ada@shop.example/', badAddress],
  ['an address of 2049 characters', `${SHOP}/${'a'.repeat(2049 - SHOP.length - 1)}`, badAddress],
  ['no address', 5 as unknown as string, badAddress],
  ['another site', 'https://other.example/', elsewhere('other.example')],
])('opens nothing for %s', async (_what, url, refusal) => {
  const { sessions, id, window } = await aSession({ '/': shop })
  expect(await sessions.open(id, { url })).toEqual({ ok: false, ...refusal })
  // Both refusals come before openPage asks the page anything or loads the address.
  expect([window.sent, window.calls]).toEqual([[], []])
})

it('reads nothing before a page was opened, and goes on', async () => {
  const { read, open } = await aSession({ '/': shop })
  expect(await read()).toEqual({ ok: false, ...elsewhere('unknown') })
  expect(await open('/')).toMatchObject({ ok: true })
})

// The played pages have no /gone. The address /tidy doesn't act by itself, so it is opened without
// a question and with a change window of class read, which doesn't cover going on to
// /orders/delete.
it.each([
  ['a page that leads elsewhere', '/away', elsewhere('other.example')],
  ['a page that never comes', '/gone', { code: 'PAGE_UNAVAILABLE' }],
  ['a page that leads to what may change something', '/tidy', { code: 'PAGE_UNAVAILABLE' }],
])('says truly what became of %s', async (_what, path, refusal) => {
  const { open } = await aSession({
    '/away': { loaded: (window) => window.go('https://other.example/?id=1') },
    '/tidy': { loaded: (window) => window.go(`${SHOP}/orders/delete`) },
  })
  expect(await open(path)).toEqual({ ok: false, ...refusal })
})

it('asks before it opens an address that may change something, each time', async () => {
  const { open, ownerSays, rows } = await aSession({ '/orders/cancel': { text: 'Cancelled' } })
  const asked = { ok: false, code: 'NEEDS_OWNER', reason: 'approval', class: 'unknown', retryAfterMs: 2000 }
  expect(await open('/orders/cancel?id=7')).toMatchObject(asked)
  expect(await ownerSays('approved')).toContain('"Open an address", going to shop.example/orders/cancel?id=7.')
  // The address is part of the digest, so the yes for id=7 doesn't fit id=8. As both questions
  // have the subject navigate, dropOutdated throws the unused yes away and she is asked anew. Her
  // second yes lets one call through and is deleted by it, so the same address asks again after
  // that.
  expect(await open('/orders/cancel?id=8')).toMatchObject(asked)
  await ownerSays('approved')
  expect(await open('/orders/cancel?id=8')).toMatchObject({ ok: true })
  expect(await open('/orders/cancel?id=8')).toMatchObject(asked)
  expect(rows()[0]).toBe('shop.example unknown asked')
})

it('asks the next time when a harmless address has changed something', async () => {
  const { open } = await aSession({ '/items/7/archive': { text: 'Item removed' }, '/items/8/archive': {} })
  expect(await open('/items/7/archive')).toMatchObject({ ok: true })
  // Only item 7 was opened, and its path has no query and no acting word, so it passed as read.
  // Item 8 is asked about because changeMemory knows it too: what it has learned from one item
  // holds for its neighbours.
  expect(await open('/items/8/archive')).toMatchObject({ code: 'NEEDS_OWNER', class: 'unknown' })
})

it('asks before each page is read, where the owner wants that', async () => {
  const next = { label: 'Next', tag: 'a', hrefFull: `${SHOP}/2` }
  const pages = {
    '/': {
      text: 'One',
      elements: { e1: { ...next, press: (window: { go(url: string): unknown }) => window.go(`${SHOP}/2`) } },
    },
    '/2': { text: 'Two' },
    '/3': { text: 'Three' },
  }
  const { open, read, click, window, ownerSays } = await aSession(pages, { actionRules: { read: 'ask' } })
  const asked = { code: 'NEEDS_OWNER', reason: 'approval', class: 'read' }
  expect(await open('/')).toMatchObject(asked)
  expect(window.sent).toEqual([])
  await ownerSays('approved')
  // With the rule ask, openPage keeps the document it has led to in readableDocument. The read
  // that follows finds the same document and asks nothing.
  expect(await open('/')).toMatchObject({ ok: true })
  // Her yes has led here.
  expect(await read()).toMatchObject({ text: 'One' })

  expect(await click('e1')).toMatchObject(asked)
  await ownerSays('approved')
  expect(await click('e1')).toMatchObject({ ok: true })
  expect(await read()).toMatchObject({ text: 'Two' })

  // The page moves on without a click or an approved address, so the new document isn't the
  // readable one and reading it is a question of its own.
  window.go(`${SHOP}/3`)
  expect(await read()).toMatchObject(asked)
  expect(await ownerSays('approved')).toContain('read a page on shop.example, page shop.example/3.')
  // The first read uses up the yes and stores the document, and the second passes because that
  // document still stands there.
  expect([await read(), await read()]).toMatchObject([{ text: 'Three' }, { text: 'Three' }])
})

it('opens and reads nothing where the owner has ruled that out', async () => {
  const { open, read, window } = await aSession({ '/': shop }, { actionRules: { read: 'deny' } })
  expect(await open('/')).toEqual({ ok: false, code: 'ACTION_DENIED', class: 'read' })
  // A page of the shop has to stand in the window, because readPage checks the site before the
  // rule. Without it the refusal would be SITE_NOT_ALLOWED.
  window.go(`${SHOP}/`)
  expect(await read()).toEqual({ ok: false, code: 'ACTION_DENIED', class: 'read' })
})

// The third address gives nothing away, so the page that it ends on has to be judged as well.
it.each([
  ['its address', '/settings/security/recovery-codes'],
  ['that address in disguise', '/settings/%73ecurity;v=1/%'],
  ['a page that leads there', '/welcome'],
])('shows the agent nothing of a page about the account’s security, opened by %s', async (_how, path) => {
  const codes = { title: 'Your codes', text: '1234-5678. You also have a security key.' }
  const { open, read, rows } = await aSession({
    '/settings/security/recovery-codes': codes,
    '/settings/%73ecurity;v=1/%': codes,
    '/welcome': { loaded: (window) => window.go(`${SHOP}/settings/security/recovery-codes`) },
    '/': shop,
  })
  const refusal = { ok: false, code: 'ACTION_DENIED', class: 'account_security' }
  // The refused page still stands in the window after open, so read has to refuse it on its own
  // account.
  expect([await open(path), await read()]).toEqual([refusal, refusal])
  // Each of the two calls leaves one blocked row. The filter drops rows such as the allowed one
  // that readPage writes before it looks at the page.
  expect(rows().filter((row) => row.endsWith('blocked'))).toEqual(
    Array(2).fill('shop.example account_security blocked'),
  )
  expect(await open('/')).toMatchObject({ ok: true, title: 'Shop' })
})

it('lets the owner sign in at an address that sounds like account security', async () => {
  const { open, ownerSays, read } = await aSession({ '/sessions/new': loginPage() })
  expect(await open('/sessions/new')).toMatchObject({ code: 'NEEDS_OWNER', reason: 'no_saved_login' })
  await ownerSays('done')
  // While the page is signing in, snapshot skips the check for account security, and the agent
  // gets the phase without title or text.
  expect(await read()).toMatchObject({ ok: true, phase: 'signing_in' })
})

it('does nothing that it can’t record', async () => {
  // The row has to be written before the address is loaded, so a record that fails leaves the
  // window with nothing sent.
  const { open, window } = await aSession({ '/': shop }, {}, { audit: { record: () => false } })
  expect(await open('/')).toEqual({ ok: false, code: 'AUDIT_UNAVAILABLE' })
  expect(window.sent).toEqual([])
})
