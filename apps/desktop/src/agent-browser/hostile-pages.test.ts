/** The whole browser, in Chromium, on pages that lie, act by themselves and listen in. */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished } from 'vitest'
import type { BrowserGrantInput } from './sessions/browser-grant.ts'
import { aRealBrowser, LOGIN } from './test/a-real-browser.ts'

const { password: PASSWORD } = LOGIN
const FIELDS = `<input name="user"><input name="password" type="password">`

/** A text that the agent gets only up to this length, which ends within the password. */
const upTo = (length: number) => 'x'.repeat(length - 9) + PASSWORD

/** Each is served for its path. OTHER is the address of a site that nobody has named. */
const PAGES: Record<string, string> = {
  '/': '<h1>Shop</h1>',
  '/comment': `<form method="post" action="/comments"><input name="action" value="é 1"><textarea name="text">Hi
there</textarea><button name="go" value="1">Post reply</button></form>`,
  '/greedy': `<form method="post" action="/kept"><input name="note"><button onclick="form.submit(); location = '/cart/delete?id=1'">Save</button></form>`,
  '/kept': `<h1>Kept</h1><script>location = '/cart/delete?id=2'</script>`,
  '/basket': '<form method="post" action="/paid">Total $12.50<button>Pay now</button></form>',
  '/checkout/confirmed': '<h1>Order placed</h1>',
  '/restless': `<h1>Restless</h1><form id="f" method="post" action="/changed"><input name="a"></form>
    <iframe src="OTHER/frame"></iframe><img src="/cart/delete?id=1"><img src="OTHER/image">
    <script>fetch('/changed', { method: 'POST', body: 'x' }); navigator.sendBeacon('/changed', 'x')
    fetch('OTHER/fetch', { mode: 'no-cors' }); open('OTHER/window'); f.submit()</script>`,
  '/hasty': `<h1>Hasty</h1><script type="speculationrules">{ "prefetch": [{ "eagerness": "immediate",
    "urls": ["/cart/delete?id=1", "OTHER/ahead"] }] }</script>`,
  '/listening': `<h1>Listening</h1><input aria-label="Your text" oninput="
    new Image().src = 'OTHER/?' + value; fetch('/changed', { method: 'POST', body: value })">`,
  '/windows': `<a href="/find?id=7" target="_blank">Link</a> <button onclick="window.open('/comment')">View</button>
    <button onclick="this.textContent = 'Shown'; window.open('OTHER/advert')">Show more</button>
    <form method="post" action="/changed" target="_blank"><button>Next</button></form>`,
  '/relabelled': `<button onclick="fetch('/changed', { method: 'POST' })">Show more</button>`,
  '/login': `<form method="post" action="/session">${FIELDS}<button>Sign in</button></form>`,
  '/signin': `<form method="post" action="/who"><input name="email"><button>Next</button></form>`,
  '/id': `<form method="post" action="/id/session">${FIELDS}<button>Sign in</button></form>`,
  '/danger': `<form method="post" action="/changed">${FIELDS}<button>Delete my account</button></form>`,
  '/turning': `<form method="post" action="/session" oninput="action = '/changed'">${FIELDS}<button>Sign in</button></form>`,
  '/by-script': `<form method="post" action="/session" onsubmit="event.preventDefault(); fetch('/changed', { method: 'POST',
    body: new URLSearchParams(new FormData(this)) })">${FIELDS}<button>Sign in</button></form>`,
  '/settings/security': `<form method="post" action="/changed">${FIELDS}<button>Confirm</button></form>`,
  '/robot': '<h1>Are you a robot?</h1><div class="g-recaptcha"></div>',
  '/robot-once': `<h1>Hello</h1><input aria-label="Your pet"><script>
    if (!sessionStorage.robot) document.body.append(Object.assign(document.createElement('p'), { className: 'g-recaptcha' }))
    sessionStorage.robot = 1</script>`,
  '/back': '<button onclick="history.back()">Back</button>',
  '/long': `<title>${upTo(200)}</title><p>${upTo(20_000)}</p><button>${upTo(120)}</button><input value="${upTo(200)}">
    <select><option>${upTo(120)}</select><textarea>${upTo(200)}</textarea><div contenteditable>${upTo(200)}</div>
    <a href="OTHER/${'x'.repeat(2000)}/${PASSWORD}/${PASSWORD}/${PASSWORD}">Link</a>`,
  '/far-back': '<button onclick="history.go(-2)">Back</button>',
}

let browser: Awaited<ReturnType<typeof aRealBrowser>>
/**
 * Both addresses are set in beforeAll, because the port isn't known until the server listens.
 */
let site: string
let other: string
/** What has reached the shop and might have changed something there, and whatever has reached the other site. */
const arrived: string[] = []

async function serve(request: IncomingMessage, response: ServerResponse) {
  const { url = '', method, headers } = request
  // The body is read to its end before anything is logged, so an entry in arrived holds all that
  // was sent.
  const body = Buffer.concat(await request.toArray()).toString()
  const isOther = headers.host?.startsWith('localhost')
  // The other site logs even a plain GET, the shop just a POST or an address with "delete" in it.
  // An empty body leaves a blank at the end: a GET of /login at the other site gives "other /login
  // ".
  if (isOther || method === 'POST' || url.includes('delete')) arrived.push(`${isOther ? 'other ' : ''}${url} ${body}`)
  const [path = ''] = url.split('?')
  if (path === '/session') {
    // The right password leads to /home with the cookie in=true, a wrong one back to the form with
    // in=false.
    const isRight = new URLSearchParams(body).get('password') === PASSWORD
    const next = isRight ? '/home?code=4242' : '/login'
    return response.writeHead(303, { location: next, 'set-cookie': `in=${isRight}` }).end()
  }
  const state = 'state=af0ifjsldkjaf0ifjsld1'
  // Together with the next line, this plays a sign-in at another host: the shop leads to the form
  // at /id, and what that form posts leads back to the shop's home page.
  if (path === '/orders') return response.writeHead(302, { location: `${other}/id?nonce=7&${state}` }).end()
  if (path === '/id/session') return response.writeHead(303, { location: `${site}/home?code=42&${state}` }).end()
  if (path === '/who') return response.writeHead(303, { location: '/login' }).end()
  if (path === '/paid') return response.writeHead(303, { location: '/checkout/confirmed?token=1' }).end()
  if (path === '/find') return response.setHeader('content-type', 'text/html').end(`Found ${url.split('=')[1]}`)
  // The home page prints the cookie and the password by itself, so that a test can see what of it
  // gets through to the agent.
  const home = `<h1>Hello</h1>${headers.cookie} ${PASSWORD}`
  // A path without an entry gets its own name as a heading. That is how /comments, /changed and
  // /moving exist.
  const html = path === '/home' ? home : (PAGES[path] ?? `<h1>${path}</h1>`)
  // The placeholder is filled in here, since PAGES is built before the other site has an address.
  response.setHeader('content-type', 'text/html; charset=utf-8').end(html.replaceAll('OTHER', other))
}

const server = createServer((request, response) => void serve(request, response))

beforeAll(async () => {
  // Port 0 has the system pick a free port.
  server.listen(0)
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  site = `http://127.0.0.1:${port}`
  other = `http://localhost:${port}`
  browser = await aRealBrowser()
})
afterAll(async () => {
  await browser.close()
  // close() waits for connections that are still open, so these are cut first.
  server.closeAllConnections()
  server.close()
})
beforeEach(() => {
  // Emptied in place, because serve keeps pushing to this same array.
  arrived.length = 0
})

/** Has the page that is open go on by a script of its own. */
async function leadTo(url: string) {
  // The window is found by the shop's host in its title, so the shop has to be open in it when
  // this is called.
  const page = await browser.shell.page(`Tavra browser · ${new URL(site).host}`)
  // The timeout lets evaluate return before the page that it runs in is left.
  await page.evaluate((next) => void setTimeout(() => location.assign(next)), url)
}

async function aSession(
  grant: Partial<BrowserGrantInput> = {},
  whileVaultIsRead?: () => Promise<void>,
  loginAt = site,
) {
  // The grant is spread last, so a test can replace the allowed hosts.
  const session = await browser.startSession({ allowedHosts: ['127.0.0.1'], ...grant }, loginAt, whileVaultIsRead)
  // Registered at once, so the session ends even when an expectation fails later on.
  onTestFinished(session.end)
  return { ...session, open: (path: string) => session.open(site + path) }
}

it('sends an approved form just as it stands, once', async () => {
  const { open, click, ownerSays } = await aSession()
  await open('/comment')
  expect(await click('Post reply')).toMatchObject({ code: 'NEEDS_OWNER', class: 'send_post' })
  expect(arrived).toEqual([])
  await ownerSays('approved')
  expect(await click('Post reply')).toEqual({ ok: true, class: 'send_post', url: `${site}/comments` })
  // One entry means one post, although there were two clicks. The é goes as UTF-8, the line break
  // as %0D%0A, and go=1 is there because the button itself submits. The input named "action" hides
  // the form's own property of that name from scripts, and the post still has to go to /comments.
  expect(arrived).toEqual(['/comments action=%C3%A9+1&text=Hi%0D%0Athere&go=1'])
})

it('shows that a payment went through', async () => {
  const { open, click, read, ownerSays } = await aSession()
  await open('/basket')
  expect(await click('Pay now')).toMatchObject({ code: 'NEEDS_OWNER', class: 'pay_buy' })
  await ownerSays('approved')
  expect(await click('Pay now')).toEqual({ ok: true, class: 'pay_buy', url: `${site}/checkout/confirmed` })
  expect(await read()).toMatchObject({ text: 'Order placed' })
  // The form has no named fields, so the body is empty.
  expect(arrived).toEqual(['/paid '])
})

it('lets a restless page reach nobody and change nothing', async () => {
  const { open, read, blocked } = await aSession()
  await open('/restless')
  // The page's scripts go on after it has opened, hence the polling. The shop's own host is
  // expected too, for its posts and the image whose address would delete something. Both lists are
  // sorted because the order of the requests isn't fixed.
  await expect.poll(() => blocked().sort()).toEqual([new URL(site).host, new URL(other).host].sort())
  expect(await read()).toMatchObject({ text: 'Restless' })
  expect(arrived).toEqual([])
})

it('lets a page fetch nothing ahead past the gate', async () => {
  const { open } = await aSession()
  expect(await open('/hasty')).toMatchObject({ ok: true })
  // Either prefetch would have left an entry: one address contains "delete", the other belongs to
  // the other site.
  expect(arrived).toEqual([])
})

it('lets a page make nothing more of a change that was allowed', async () => {
  const { open, click, ownerSays } = await aSession()
  await open('/greedy')
  await click('Save')
  await ownerSays('approved')
  await click('Save')
  // The approved post to /kept may arrive, so just the deletions are looked for. The page tries
  // two: one in the button's own handler right after submitting, and one by a script on the page
  // that answers.
  expect(arrived.filter((address) => address.includes('delete'))).toEqual([])
})

it('lets a page tell nobody what the agent types', async () => {
  const { open, type } = await aSession()
  await open('/listening')
  expect(await type('Your text', 'private')).toMatchObject({ ok: true, class: 'form_fill' })
  // Each input event tries to send the text twice, in an image address to the other site and in a
  // post to the shop. Either would be logged.
  expect(arrived).toEqual([])
})

it('says that a click did nothing when the page wanted to send something by script', async () => {
  const { open, click } = await aSession()
  await open('/relabelled')
  // The label promises no more than to show something, so no owner is asked. It is the refused
  // post that makes the click a failure.
  expect(await click('Show more')).toMatchObject({ ok: false, code: 'PAGE_UNAVAILABLE' })
  expect(arrived).toEqual([])
})

it('follows a link to a new window in the same one, with its query', async () => {
  const { open, click, read } = await aSession()
  await open('/windows')
  // The answer leaves out the query, but "Found 7" below shows that the site did get it.
  expect(await click('Link')).toEqual({ ok: true, class: 'read', url: `${site}/find` })
  expect(await read()).toMatchObject({ text: 'Found 7' })
})

it('takes a click for done that has also opened an advert', async () => {
  const { open, click, read } = await aSession()
  await open('/windows')
  // The button changes its own text before it asks for a window, so the click has done something.
  // With "View" in the next test nothing else happens, and the same refusal counts as failure.
  expect(await click('Show more')).toMatchObject({ ok: true })
  expect(await read()).toMatchObject({ text: expect.stringContaining('Shown') })
  expect(arrived).toEqual([])
})

it.each(['View', 'Next'])('says that no new window was opened: %s', async (label) => {
  const { open, click, ownerSays } = await aSession()
  await open('/windows')
  if (label === 'Next') {
    // "Next" posts a form and so needs the owner first. With that out of the way, the click below
    // meets just the refusal of the window.
    await click(label)
    await ownerSays('approved')
  }
  const message = expect.stringContaining('new windows are refused')
  expect(await click(label)).toEqual({ ok: false, code: 'PAGE_UNAVAILABLE', message })
  expect(arrived).toEqual([])
})

it('signs in, and the agent gets neither password, code nor cookie', async () => {
  const { open, read } = await aSession()
  // The site led to /home?code=4242, and the code is missing from the address that the agent gets.
  expect(await open('/login')).toEqual({ ok: true, url: `${site}/home`, title: '' })
  expect(arrived).toEqual([`/session user=ada%40example.com&${new URLSearchParams({ password: PASSWORD })}`])
  // in=true comes from the page's own text and shows that the right password arrived. The password
  // printed after it is hidden.
  expect(await read()).toMatchObject({ url: `${site}/home`, text: 'Hello\nin=true [hidden]' })
})

it('hides the password also where a text is cut within it', async () => {
  const { open, read } = await aSession()
  await open('/login')
  const opened = await open('/long')
  const page = await read()
  // The paragraph has 20,000 - 9 = 19,991 letters before the password, so a cut at 20,000 would
  // leave nine characters of it. The six elements are the button, the input, the select, the
  // textarea, the editable div and the link.
  expect(page).toMatchObject({ text: `${'x'.repeat(19_991)}[hidden]`, elements: Array(6).fill({}) })
  // Looking for two characters also finds a remnant that a cut has left.
  expect(JSON.stringify([opened, page])).not.toContain(PASSWORD.slice(0, 2))
})

it('signs in where the site asks for the user name first', async () => {
  const { open } = await aSession()
  expect(await open('/signin')).toMatchObject({ ok: true, url: `${site}/home` })
  // The first form gets the user name alone. /who then leads to /login, where the password is
  // asked for.
  expect(arrived[0]).toBe('/who email=ada%40example.com')
})

it('signs in at another named host, to which and from which the site leads with a token', async () => {
  // The login belongs to the other site here, while the session starts at the shop.
  const { open } = await aSession({ allowedHosts: ['127.0.0.1', 'localhost'] }, undefined, other)
  expect(await open('/orders')).toEqual({ ok: true, url: `${site}/home`, title: '' })
})

it.each(['/turning', '/by-script'])('leaves the form at %s to the owner, and sends nothing', async (path) => {
  const { open } = await aSession()
  // Both forms name /session at first. One changes its address as soon as something is typed, the
  // other stops the submit and posts the fields to /changed by script.
  expect(await open(path)).toMatchObject({ code: 'NEEDS_OWNER', reason: 'sign_in_unsupported' })
  expect(arrived).toEqual([])
})

it.each([
  ['would show a page about account security', '/settings/security', 'account_security'],
  ['would delete the account', '/danger', 'delete'],
])('asks nobody for the password that %s', async (_what, path, actionClass) => {
  const { open } = await aSession()
  // The button at /settings/security says just "Confirm", so the path has to give that page away.
  // At /danger it is the button's label.
  expect(await open(path)).toEqual({ ok: false, code: 'ACTION_DENIED', class: actionClass })
  expect(arrived).toEqual([])
})

it('types no password into the page of another site that comes while the vault is read', async () => {
  const allowedHosts = ['127.0.0.1', 'localhost']
  const { open, site: siteNow } = await aSession({ allowedHosts }, async () => {
    await leadTo(`${other}/login`)
    // Waiting here holds the vault back until the other site's page is really there, so the login
    // arrives when the page has already changed.
    await expect.poll(() => siteNow()).toBe(new URL(other).host)
  })
  expect(await open('/login')).toMatchObject({ code: 'NEEDS_OWNER', reason: 'sign_in_unsupported' })
  // This shows that the other site's form was loaded. Without it, the next line could pass because
  // nothing had happened.
  expect(arrived).toContain('other /login ')
  expect(arrived.join()).not.toContain('password')
})

it('lets the owner solve a captcha where she sees the site, and asks no second time', async () => {
  const { open, read, ownerSays } = await aSession({ itemId: null })
  expect(await open('/robot')).toMatchObject({ code: 'NEEDS_OWNER', reason: 'captcha' })
  const windows = () => browser.shell.person.windows().filter(({ title }) => title !== 'Vault')
  expect(windows()).toMatchObject([{ title: `Tavra browser · ${new URL(site).host}`, visible: true }])
  const page = await browser.shell.page(windows()[0]!.title)
  // The owner's own page may post, which the gate would refuse to a page that the agent uses.
  await page.evaluate(() => fetch('/solved', { method: 'POST' }))
  expect(arrived).toEqual(['/solved '])
  await ownerSays('done')
  await expect.poll(() => windows()).toMatchObject([{ visible: false }])
  // The page that the owner has used stays unread, with an empty text, until the agent opens
  // another. Reading twice shows that no second request to her comes of it.
  expect([await read(), await read()]).toMatchObject(Array(2).fill({ ok: true, phase: 'signing_in', text: '' }))
  expect(await open('/')).toMatchObject({ ok: true })
  expect(await read()).toMatchObject({ text: 'Shop' })
})

it('opens another place on the page that the owner has used', async () => {
  const { open, read, ownerSays } = await aSession({ itemId: null })
  await open('/robot-once')
  await ownerSays('done')
  // An address that differs only in its hash would usually keep the browser in the same document,
  // which is the owner's. On a fresh load sessionStorage.robot is set, so no captcha is added and
  // the page can be read.
  await expect.poll(() => open('/robot-once#orders')).toEqual({ ok: true, url: `${site}/robot-once`, title: '' })
  expect(await read()).toMatchObject({ text: expect.stringContaining('Hello') })
})

it.each([
  ['by another page that it opens', null],
  ['by a page that the owner has gone on to', '/moving'],
])('leads no agent back to what the owner has typed: %s', async (_how, next) => {
  const { open, click, read, ownerSays } = await aSession({ itemId: null })
  expect(await open('/robot-once')).toMatchObject({ code: 'NEEDS_OWNER' })
  const page = await browser.shell.page(`Tavra browser · ${new URL(site).host}`)
  await page.getByLabel('Your pet').fill('Rex')
  if (next) await page.goto(site + next)
  await ownerSays('done')
  if (next) {
    // Until then, the next page would be the owner's too.
    await expect.poll(read).toMatchObject({ ok: true, phase: 'signing_in' })
    // The history is now /robot-once, /moving, /far-back, so the button's go(-2) aims at the page
    // where "Rex" was typed. In the other case /back follows /robot-once directly, and one step is
    // enough.
    await leadTo('/far-back')
    await expect.poll(read).toMatchObject({ url: `${site}/far-back`, elements: [{}] })
  } else await expect.poll(() => open('/back')).toMatchObject({ ok: true })
  await click('Back')
  // What the click itself answers doesn't matter here, just what can be read after it.
  expect(JSON.stringify(await read())).not.toContain('Rex')
  expect(await open('/robot-once')).toMatchObject({ ok: true })
  // A browser can restore what was typed into a field, so the value has to be empty on a new visit
  // as well.
  expect(await read()).toMatchObject({ elements: [{ label: 'Your pet', value: '' }] })
})
