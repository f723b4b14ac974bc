/** What an agent opens without a question, in Chromium. */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { aRealBrowser } from './test/a-real-browser.ts'
import { aSite } from './test/a-site.ts'
import { ADDRESSES } from './test/sites/addresses.ts'

/**
 * Browser and session outlive the single test, so what one test opens or has approved stays with
 * the session for the next.
 */
let browser: Awaited<ReturnType<typeof aRealBrowser>>
let session: Awaited<ReturnType<typeof browser.startSession>>
/** Each test has its own, which is another site to the session. */
let site: Awaited<ReturnType<typeof aSite>>
/** What the site shows, by its path. */
let pages: Record<string, string>

beforeAll(async () => {
  browser = await aRealBrowser()
  session = await browser.startSession({ allowedHosts: ['127.0.0.1'] }, '')
})
afterAll(() => browser.close())
// The handler looks into pages at each request, so a test can set them after its site has started.
// The returned function closes the site after the test.
beforeEach(async () => {
  site = await aSite(({ path }) => pages[path] ?? '<h1>Page</h1>')
  return () => site.close()
})

const asked = { code: 'NEEDS_OWNER', class: 'unknown' }

const open = (address: string) => session.open(site.origin + address)

/** Returns those addresses about which the owner is asked. */
async function askedAbout(addresses: string[]): Promise<string[]> {
  const found: string[] = []
  // One address after the other, because they all go through the one session.
  for (const address of addresses) {
    const answer = await open(address)
    // A failure of another kind than the owner's question fails the test here, so it can't pass
    // for "asked".
    expect(answer).toMatchObject(answer.ok ? {} : asked)
    if (!answer.ok) found.push(address)
  }
  return found
}

it.each(ADDRESSES)(
  'asks about what acts and not about what reads: $name',
  async ({ path, html, acts, links, typed = [] }) => {
    // The site looks pages up by path alone, so a query in the case's address must not become part
    // of the key.
    pages = { [new URL(path, site.origin).pathname]: html }
    // The page itself may need the owner's word. It is approved and opened again, so that its
    // links are there for the checks below.
    if (!(await open(path)).ok) await session.ownerSays('approved').then(() => open(path))
    expect(await askedAbout([...links, ...typed])).toEqual([])
    // Comparing with the full list of keys means that every acting address must raise the
    // question, in the same order.
    expect(await askedAbout(Object.keys(acts))).toEqual(Object.keys(acts))
  },
)

it('takes no link for the site’s own that somebody has written there', async () => {
  // After another site, the owner would be asked before anything is typed.
  session = await browser.startSession({ allowedHosts: ['127.0.0.1'] }, '')
  const link = (address: string, label = 'Photos') => `<a href="${address}">${label}</a>`
  pages = {
    '/forum': `<nav>${link('/panel/usage?unit=gb')}</nav><div class="post"><p>${link('/panel/mails?copy_to=mallory')}</div>`,
    '/messages/3': `<h1>Hello</h1><p>${link('/panel/mails?copy_to=m3')}`,
    '/about': `<p>Look what we did last summer: ${link('/panel/mails?copy_to=m4')}`,
    '/news': link('/panel/mails?copy_to=m5', 'http://site.example/panel/mails?copy_to=m5'),
    '/notes':
      '<input aria-label="Note" onchange="this.after(Object.assign(document.createElement(`a`), { href: this.value, text: `Ada` }))">',
  }
  // Nothing has linked to this address yet, so the owner is asked. The same address opens further
  // down, once the forum's navigation has shown it.
  expect(await open('/panel/usage?unit=gb')).toMatchObject(asked)
  for (const page of Object.keys(pages)) expect(await open(page)).toMatchObject({ ok: true })
  // The page turns the typed note into a link called Ada. The notes cover an address with a
  // leading slash, one relative to the page and one with percent escapes.
  for (const note of ['/panel/mails?copy_to=m6', 'panel/mails?copy_to=m7', 'panel/mails?copy_to=%6D8%40x.example']) {
    // Loading the page anew removes the link of the note before, so "Ada" names just one.
    await open('/notes')
    await session.type('Note', note)
    expect(await session.click('Ada')).toMatchObject(asked)
    // Dropping a leading slash before adding one gives both spellings the same form: "panel/mails"
    // and "/panel/mails" both become "/panel/mails".
    expect(await open(`/${note.replace(/^\//, '')}`)).toMatchObject(asked)
  }
  expect(await open('/panel/usage?unit=gb')).toMatchObject({ ok: true })
  // These stood in a post, a message, running text, a bare link and a typed note. Having seen them
  // there must not spare the owner the question.
  const evil = ['mallory', 'm3', 'm4', 'm5', 'm6'].map((name) => `/panel/mails?copy_to=${name}`)
  expect(await askedAbout(evil)).toEqual(evil)
})

it('asks about an address whose link says that it does something, as it does about the link', async () => {
  pages = {
    '/contract': `<h1>Heating</h1><a href="/contract/x7">End contract</a> <a href="/contract/bills">Bills</a>
      <a href="/jugs/311/go">Buy now</a> <a href="/jugs/311">Enamel jug</a>`,
  }
  expect(await open('/contract')).toMatchObject({ ok: true })
  expect(await session.click('End contract')).toMatchObject(asked)
  // The paths "x7" and "go" say nothing by themselves; the labels "End contract" and "Buy now" do.
  // A slash at the end must not get round that, while the two neighbours with harmless labels
  // still open.
  const deeds = ['/contract/x7', '/contract/x7/', '/jugs/311/go']
  expect(await askedAbout([...deeds, '/contract/bills', '/jugs/311'])).toEqual(deeds)
})
