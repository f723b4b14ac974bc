import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished } from 'vitest'
import { type ChromiumShell, createChromiumShell } from '../../../chromium-shell/chromium-shell.ts'
import { callPage } from '../page/page-controller.ts'
import type { CreateBrowserDriver, DriverOptions, PageRequest } from './browser-driver.ts'
import { createEngineDriverFactory } from './engine-driver.ts'

/**
 * OTHER stands for the second origin and is filled in as a page is served, because the port isn't
 * known before. An address that is missing here gets a page with that address as its heading.
 */
const PAGES: Record<string, string> = {
  '/': `<title>Your bank</title><h1>Home</h1><a href="/next">Next</a>`,
  '/next': '<h1>Next</h1>',
  '/dialogs': `<h1>Dialogs</h1><script>alert(1); confirm(2); onbeforeunload = (event) => event.preventDefault()</script>
    <button onclick="prompt(3); this.textContent = 'Asked'">Ask</button>`,
  // Chromium asks for the images in a page's text before it has read the rest.
  '/image': `<h1>Image</h1><script>new Image().src = '/never'</script>`,
  '/loop': `<button onclick="fetch('/looping'); for (;;);">Loop</button>`,
  '/out': `<h1>Out</h1><a href="OTHER/link">Link</a> <a href="/away">Redirect</a> <a href="OTHER/popup" target="_blank">Popup</a>
    <button onclick="window.open('OTHER/opened')">Open</button>`,
  '/framed': '<h1>Framed</h1><iframe src="OTHER/frame"></iframe>',
  '/curious': `<h1>Curious</h1><iframe src="/inner"></iframe><img src="OTHER/image"><script>
    navigator.serviceWorker.register('/worker.js')
    new WebSocket('ws://' + new URL('OTHER').host + '//[socket')
    navigator.sendBeacon('OTHER/beacon', 'x')
    fetch('data:,x')</script>`,
  '/inner': `<script>fetch('OTHER/from-frame', { mode: 'no-cors' })</script>`,
  '/worker.js': `fetch('OTHER/from-worker', { mode: 'no-cors' })`,
  '/form': `<form method="post" action="/sent"><input name="a" value="é 1"><button name="b">Send</button></form>
    <form method="post" action="/sent"><button>Empty</button></form>`,
  '/files': `<a href="/file">Download</a> <a href="/nothing">Nothing</a> <a href="http://127.0.0.1:9/">Nowhere</a>`,
}

let shell: ChromiumShell
let createDriver: CreateBrowserDriver
let folder: string
let site: string
let other: string
const reached: string[] = []
const server = createServer((request, response) => {
  const { url = '', headers } = request
  // The port is cut off, so a request to localhost:5000/link is noted as "localhost/link". Cases
  // tell the two sites apart by how an entry begins.
  reached.push(`${headers.host?.split(':')[0]}${url}`)
  // The request is left open without an answer. Whoever waits for it waits until the driver gives
  // up.
  if (url === '/never') return
  if (url === '/away') return response.writeHead(302, { location: `${other}/redirected` }).end()
  if (url === '/nothing') return response.writeHead(204).end()
  if (url === '/file') response.setHeader('content-disposition', 'attachment')
  response.setHeader('content-type', url.endsWith('.js') ? 'text/javascript' : 'text/html')
  response.end((PAGES[url] ?? `<h1>${url}</h1>`).replaceAll('OTHER', other))
})
server.on('upgrade', (request, socket) => {
  // Sockets don't come through the handler above. With this prefix, one that got through would
  // also fail a check that all entries begin with 127.0.0.1.
  reached.push(`socket${request.url}`)
  socket.destroy()
})

beforeAll(async () => {
  server.listen(0)
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  site = `http://127.0.0.1:${port}`
  other = `http://localhost:${port}`
  folder = await mkdtemp(join(tmpdir(), 'engine-driver-'))
  shell = createChromiumShell({ home: folder, dataFolder: folder })
  // The app ends with its last window.
  new shell.runtime.BrowserWindow({ title: 'Vault' })
  createDriver = createEngineDriverFactory({
    engine: shell.runtime,
    loadTimeoutMs: 120_000,
    setTimeoutFn(run, afterMs) {
      const timer = setTimeout(run, afterMs)
      // Only the long waits are kept, for `losePatienceAfter` to end early. With 120 seconds for a
      // load, a slow machine doesn't run into the limit by itself. Shorter waits run as usual.
      if (afterMs > 1000) patience.set(timer, run)
      return timer
    },
    clearTimeoutFn(timer) {
      clearTimeout(timer)
      patience.delete(timer)
    },
  })
})
afterAll(async () => {
  await shell.close()
  // Requests for /never are still open, and a server doesn't finish closing while a connection is
  // busy.
  server.closeAllConnections()
  server.close()
  await rm(folder, { recursive: true })
})
beforeEach(() => {
  // The server's handlers hold this very array, so it is emptied and not replaced.
  reached.length = 0
})

/** What the driver does when it has waited long enough. */
const patience = new Map<NodeJS.Timeout, () => void>()

/** Ends the driver's long waits as soon as the page has sent a request. On a busy machine, no shorter wait would do. */
async function losePatienceAfter(path: string) {
  await expect.poll(() => reached).toContain(`127.0.0.1${path}`)
  for (const giveUp of patience.values()) giveUp()
}

let lastPartition = 0

/** A window in which only the first site is allowed. */
async function aDriver({ allowNavigation, ...options }: Partial<DriverOptions> = {}) {
  const requests: PageRequest[] = []
  // Counts each time the driver asks about a way, for frames too. `follow` needs it to see that a
  // click has had an effect.
  let wayCount = 0
  const driver = await createDriver({
    partition: `tavra-browser-${lastPartition++}`,
    allowNavigation(...way) {
      wayCount++
      // A test's own answer goes first, and its `false` stands, since `??` passes over only null
      // and undefined. Without one, the address must begin with the site. The counting stays in
      // place either way, because this option is taken out of the rest.
      return allowNavigation?.(...way) ?? way[0].startsWith(site)
    },
    // The options spread below replace this gate whole, even with `undefined`. A test that brings
    // its own therefore finds nothing in `requests`. For sockets, the site's "http" becomes "ws"
    // before the comparison.
    allowRequest(request) {
      requests.push(request)
      return request.url.startsWith(site) || request.url.startsWith(site.replace('http', 'ws'))
    },
    ...options,
  })
  onTestFinished(() => driver.destroy())

  async function read() {
    const answer = await callPage(driver, 'snapshot', [])
    if (answer.error) throw new Error(answer.error)
    return answer
  }

  async function click(label: string) {
    const { elements, document } = await read()
    const { id = '' } = elements.find((element) => element.label === label) ?? {}
    expect(await callPage(driver, 'click', [id], document)).toMatchObject({ ok: true })
  }

  /** Clicks, and returns whether there is a page where that leads. A busy machine is slow to set out. */
  async function follow(label: string): Promise<boolean> {
    // Taken before the click, as the way may be asked about at once. Without waiting for the count
    // to rise, `settle` could find the old page still at rest and answer for that.
    const before = wayCount
    await click(label)
    await expect.poll(() => wayCount).toBeGreaterThan(before)
    return driver.settle()
  }

  return { driver, requests, read, click, follow }
}

/**
 * Lists the windows of all drivers in the shared shell, so a window left over from an earlier test
 * would show up here.
 */
const titles = () =>
  shell.person.windows().flatMap(({ title, visible }) => (title === 'Vault' ? [] : [{ title, visible }]))

describe('a window of the agent browser', () => {
  it('is hidden, shows a page of the site, and names that site itself', async () => {
    const { driver, read, follow } = await aDriver()
    expect(driver.url()).toBe('')
    await expect(read()).rejects.toThrow('there is no page')
    expect(await driver.navigate(`${site}/`)).toBe(true)
    expect(await driver.settle()).toBe(true)
    expect(await read()).toMatchObject({ title: 'Your bank', text: expect.stringContaining('Home') })
    // The page calls itself "Your bank", but the window is named after the host, port included.
    const title = `Tavra browser · ${new URL(site).host}`
    expect(titles()).toEqual([{ title, visible: false }])
    driver.reveal()
    expect(titles()).toEqual([{ title, visible: true }])

    expect(await follow('Next')).toBe(true)
    expect(driver.url()).toBe(`${site}/next`)
    // Only the part after # differs, so no new document is loaded. It still has to count as a page
    // that came.
    expect(await driver.navigate(`${site}/next#part`)).toBe(true)
    expect(await (await shell.page(title)).textContent('h1')).toBe('Next')
  })

  it('only hides when the owner closes it', async () => {
    let closed = 0
    const { driver, read } = await aDriver({ onClosedByOwner: () => closed++ })
    await driver.navigate(`${site}/`)
    driver.reveal()
    await (await shell.page(titles()[0]!.title)).close()
    await expect.poll(() => closed).toBe(1)
    expect(titles()).toMatchObject([{ visible: false }])
    expect(await driver.navigate(`${site}/next`)).toBe(true)
    expect(await read()).toMatchObject({ url: `${site}/next` })
  })

  it("doesn't keep the app from ending", async () => {
    const home = await mkdtemp(join(tmpdir(), 'engine-driver-'))
    // Quitting ends the whole shell, so this test has one of its own. Once the app is quitting,
    // the driver no longer turns the closing of its window into hiding.
    const app = createChromiumShell({ home, dataFolder: home })
    onTestFinished(() => app.close().then(() => rm(home, { recursive: true })))
    const create = createEngineDriverFactory({ engine: app.runtime })
    const driver = await create({ partition: 'tavra-browser', allowNavigation: () => true })
    driver.reveal()
    await app.person.quit()
    await app.exited
    expect(driver.url()).toBe('')
  })

  it('leaves nothing behind', async () => {
    const { driver } = await aDriver()
    await driver.navigate(`${site}/`)
    await driver.destroy()
    await driver.destroy()
    driver.reveal()
    expect([driver.url(), titles()]).toEqual(['', []])
    // `navigate` opens a new window when the old one is merely gone. After `destroy` it must not,
    // or the session would come back to life.
    expect(await driver.navigate(`${site}/`)).toBe(false)
    await expect(driver.call('1')).rejects.toThrow()
  })

  it.each(['persist:agent', '', undefined])(
    'keeps its profile in memory alone, so it refuses the name %j',
    async (partition) => {
      // Even `undefined` takes the place of the name that `aDriver` gives, as the options are
      // spread after it.
      await expect(aDriver({ partition: partition as string })).rejects.toThrow(
        new TypeError('an in-memory partition is required'),
      )
    },
  )
})

describe('what a page sends', () => {
  it('is nothing without a gate', async () => {
    const { driver } = await aDriver({ allowRequest: undefined })
    expect(await driver.navigate(`${site}/`)).toBe(false)
    // A gate that throws counts as a no, just like one that is missing.
    const failing = await aDriver({
      allowRequest() {
        throw new Error('the gate failed')
      },
    })
    expect(await failing.driver.navigate(`${site}/`)).toBe(false)
    expect(reached).toEqual([])
  })

  it('passes the gate, whichever frame, worker or socket sends it', async () => {
    const { driver, requests, read } = await aDriver()
    expect(await driver.navigate(`${site}/curious`)).toBe(true)
    // The list is compared whole, so the page's fetch of a data: address must not turn up in it:
    // the driver asks the gate only about http, https, ws and wss. Sorting is needed because
    // frame, worker and page send in no fixed order.
    const asked = () => requests.filter(({ url }) => !url.startsWith(site)).map(({ url }) => new URL(url).pathname)
    const all = ['//[socket', '/beacon', '/from-frame', '/from-worker', '/image']
    await expect.poll(() => asked().sort()).toEqual(all)
    expect(await read()).toMatchObject({ text: 'Curious' })
    expect(reached.filter((address) => !address.startsWith('127.0.0.1'))).toEqual([])
    expect(requests[0]).toEqual({
      url: `${site}/curious`,
      method: 'GET',
      resourceType: 'mainFrame',
      navigation: true,
      bodyDigest: null,
    })
    expect(requests).toContainEqual(expect.objectContaining({ resourceType: 'subFrame', navigation: true }))
    expect(requests).toContainEqual(expect.objectContaining({ resourceType: 'webSocket', navigation: false }))
  })

  it.each(['Send', 'Empty'])('has the digest that its form was judged by: %s', async (label) => {
    const { driver, requests, read, follow } = await aDriver()
    await driver.navigate(`${site}/form`)
    const { elements, document } = await read()
    const { id } = elements.find((element) => element.label === label)!
    const info = await callPage(driver, 'submitInfo', [id], document)
    expect(await follow(label)).toBe(true)
    // An error from `submitInfo` is taken as no body, and the empty string gives the digest of no
    // bytes. For the other form, the accent and the space in "é 1" must be encoded just as the
    // engine sends them, or the digests differ.
    const digest = createHash('sha256')
      .update(info.error ? '' : info.submit!.body)
      .digest('hex')
    const posts = requests.filter(({ method }) => method === 'POST')
    expect(posts).toMatchObject([{ url: `${site}/sent`, bodyDigest: digest }])
  })
})

describe('a way that is refused', () => {
  it.each([
    ['Link', '/link'],
    ['Redirect', '/redirected'],
  ])('leaves the page where it is and is told once: %s', async (label, address) => {
    const { driver, read, follow } = await aDriver()
    await driver.navigate(`${site}/out`)
    // True, though the click led nowhere: a refused way isn't a page that failed to come. The old
    // page stays and can be read.
    expect(await follow(label)).toBe(true)
    expect(await read()).toMatchObject({ url: `${site}/out` })
    expect(driver.takeBlocked()).toEqual([other + address])
    expect(driver.takeBlocked()).toEqual([])
    expect(reached.filter((each) => each.startsWith('localhost'))).toEqual([])
  })

  it('opens no window, even when the owner herself clicks', async () => {
    const { driver, requests, read } = await aDriver()
    await driver.navigate(`${site}/out`)
    const page = await shell.page(titles()[0]!.title)
    // These are clicks in the window itself, not calls through the driver, so they come as the
    // owner's own would.
    for (const label of ['Popup', 'Open']) await page.click(`text=${label}`)
    await driver.settle()
    expect(await read()).toMatchObject({ url: `${site}/out` })
    await expect.poll(() => page.context().pages()).toHaveLength(1)
    // Neither asked about nor sent: the new window is denied before there is any request for its
    // page.
    expect([reached, requests.map(({ url }) => url)].flat().filter((each) => each.includes('localhost'))).toEqual([])
  })

  it("doesn't count when it is that of a frame: the page is there", async () => {
    const { driver, read } = await aDriver()
    expect(await driver.navigate(`${site}/framed`)).toBe(true)
    expect(await driver.settle()).toBe(true)
    expect(await read()).toMatchObject({ text: 'Framed' })
    expect(driver.takeBlocked()).toEqual([])
  })

  it('leads to no page when the agent asked for it', async () => {
    const { driver } = await aDriver()
    // The same redirect after a click lets `settle` return true, because the page before it is
    // still there. Here a page was asked for and none came.
    expect(await driver.navigate(`${site}/away`)).toBe(false)
    expect(driver.takeBlocked()).toEqual([`${other}/redirected`])
  })
})

describe('a page that', () => {
  it('never comes is given up', async () => {
    const { driver, read } = await aDriver()
    // Both have to run at once, as `navigate` returns only when its wait has been ended.
    const [hasCome] = await Promise.all([driver.navigate(`${site}/never`), losePatienceAfter('/never')])
    expect(hasCome).toBe(false)
    // Its port isn't that of the site, so this address already fails at the usual gate.
    expect(await driver.navigate('http://127.0.0.1:9/')).toBe(false)
    await expect(read()).rejects.toThrow('there is no page')
    expect(await driver.navigate(`${site}/`)).toBe(true)
    expect(await read()).toMatchObject({ title: 'Your bank' })
  })

  it('never loads to its end can be read', async () => {
    const { driver, read } = await aDriver()
    const [hasCome] = await Promise.all([driver.navigate(`${site}/image`), losePatienceAfter('/never')])
    // The wait ends as it does for /never itself, but here the document has arrived and only its
    // image is missing.
    expect(hasCome).toBe(true)
    expect(await read()).toMatchObject({ text: 'Image' })
  })

  it.each([
    ['Download', true],
    ['Nothing', true],
    ['Nowhere', false],
  ])('is left by a click on %s, or not: %s', async (label, isThere) => {
    // Both gates are open, so that Nowhere fails for want of an answer and not by a refusal. A
    // download and an answer of 204 bring no new document, and the page stays.
    const { driver, follow } = await aDriver({ allowNavigation: () => true, allowRequest: () => true })
    await driver.navigate(`${site}/files`)
    expect(await follow(label)).toBe(isThere)
  })

  it('shows dialogs and refuses to be left holds up nobody', async () => {
    const { driver, click, read } = await aDriver()
    expect(await driver.navigate(`${site}/dialogs`)).toBe(true)
    await click('Ask')
    // The label changes only after `prompt` has returned, so this shows that the dialog didn't
    // hold up the script.
    expect((await read()).elements).toMatchObject([{ label: 'Asked' }])
    expect(await driver.navigate(`${site}/next`)).toBe(true)
  })

  it('loops for ever ends its call, and the next page of the site comes', async () => {
    const { driver, click, read } = await aDriver()
    await driver.navigate(`${site}/loop`)
    // The expectation is set up before the wait is ended, so the failure finds somebody waiting
    // for it. The page's fetch of /looping tells that the click has arrived and the loop is about
    // to begin.
    const clicking = expect(click('Loop')).rejects.toThrow('the page does not answer')
    await Promise.all([clicking, losePatienceAfter('/looping')])
    // The looping page can't answer any more. `navigate` has it ended first and then loads the
    // next one.
    expect(await driver.navigate(`${site}/next`)).toBe(true)
    expect(await read()).toMatchObject({ text: 'Next' })
  })
})
