/*
 * Runs the shell against a real, unseen Chromium and checks that it behaves towards app and page
 * as Electron would. All tests share one shell and one window: `beforeAll` registers the handlers
 * that play the app, and these note what they are told in `events` and `messages`. Before each
 * test the window returns to the start page and both lists are emptied. Tests then act in the
 * page, through the window or as a person, and compare the lists, often by polling, since news
 * from the browser arrives later.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright'
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import type { DesktopWindow, Preventable } from '../src/runtime/desktop-runtime.ts'
import { type ChromiumShell, createChromiumShell } from './chromium-shell.ts'

/**
 * The window's `additionalArguments` end the script's `process.argv`, so `secret` holds the text
 * 'secret'. It goes out with each 'heard' message, which shows that the script got it, but nothing
 * hands it to the page.
 */
const BRIDGE_SCRIPT = `
  const { contextBridge, ipcRenderer } = require('electron')
  const secret = process.argv.at(-1)
  contextBridge.exposeInMainWorld('bridge', {
    address: 'tavraapp://app',
    parts: { numbers: [1, 2] },
    ask: (...args) => ipcRenderer.invoke('ask', ...args),
    askNobody: () => ipcRenderer.invoke('nobody'),
    refuse() { throw new TypeError('not now') },
    listen(callback) {
      const listener = async (_event, ...args) => ipcRenderer.send('heard', await callback(...args), secret)
      ipcRenderer.on('news', listener)
      return () => ipcRenderer.off('news', listener)
    },
  })`

/** Takes hold of all that passes between the page and its bridge, and then calls whatever it can. */
const HOSTILE_SCRIPT = `
  const { dispatchEvent } = EventTarget.prototype
  let slate
  EventTarget.prototype.dispatchEvent = function (event) {
    slate = this
    return dispatchEvent.call(this, event)
  }
  globalThis.attack = () => {
    bridge.ask('first')
    const answers = []
    for (let number = 0; number < 50; number++) {
      slate.textContent = JSON.stringify([number, ['array', ['private', 'private', 'private']]])
      dispatchEvent.call(slate, new Event('bridge'))
      answers.push(slate.textContent)
    }
    return answers.join()
  }`

/** Tells of its failure in its address. A test that asks the page itself counts as a person who has just pressed something. */
const COPYING_SCRIPT = `navigator.clipboard.writeText('unasked').catch(({ name }) => { location.hash = name })`

const PAGE = `<!doctype html>
  <a href="https://elsewhere.example/">out</a>
  <a href="https://elsewhere.example/" target="_blank">window</a>
  <a href="/moved">moved</a>
  <a href="/next">next</a>
  <a href="#part">part</a>`

const html = (text: string) => new Response(text, { headers: { 'content-type': 'text/html' } })

let folder: string
let shell: ChromiumShell
let window: DesktopWindow
let page: Page
const events: string[] = []
const messages: unknown[][] = []

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'chromium-shell-'))
  // The reader ignores the file's name, so the 'bridge.cjs' of the window below need not exist.
  shell = createChromiumShell({ home: folder, dataFolder: folder, readBridgeScript: async () => BRIDGE_SCRIPT })
  const { BrowserWindow, ipcMain, protocol } = shell.runtime
  protocol.handle('tavraapp', async (request) => {
    const { pathname } = new URL(request.url)
    if (pathname === '/hostile') return html(`<script>${HOSTILE_SCRIPT}</script>`)
    if (pathname === '/copying') return html(`<script>${COPYING_SCRIPT}</script>`)
    // The form is sent while the page still loads, so the attempt to leave falls into the loading
    // itself.
    if (pathname === '/restless')
      return html(`<form action="https://elsewhere.example/"></form><script>document.forms[0].submit()</script>`)
    // The request begins inside the app, and only the answer leads out.
    if (pathname === '/moved') return Response.redirect('https://elsewhere.example/moved')
    if (pathname === '/unreachable') throw new TypeError('fetch failed')
    if (pathname === '/too-long') return new Response(new Uint8Array(100_000_000))
    // Other paths, such as /index.html and /next, get the same page of links.
    if (pathname !== '/echo') return html(PAGE)
    const { url, method, headers } = request
    // The unusual status 207 shows that the page gets the handler's own answer, not a plain 200.
    return Response.json({ url, method, origin: headers.get('origin'), body: await request.text() }, { status: 207 })
  })
  ipcMain.handle('ask', ({ sender, senderFrame }, ...args) => {
    if (args[0] === 'fail') throw new RangeError('Refused.')
    if (args[0] === 'date') return new Date()
    // The last element is true only if the call is traced to this window and its main frame.
    return [...args, sender === window.webContents && senderFrame === sender.mainFrame]
  })
  // The bridge script never sends on 'private'. An entry from that channel would mean that a page
  // got past its bridge.
  for (const channel of ['heard', 'private'])
    ipcMain.on(channel, (_event, ...args) => messages.push([channel, ...args]))

  const webPreferences = { preload: 'bridge.cjs', additionalArguments: ['--first', 'secret'] }
  window = new BrowserWindow({ title: 'Vault', webPreferences })
  const { webContents } = window
  // Each event is noted before it is refused, so the lists also show what was held back. A start
  // of navigation is only noted; leaving the app is prevented in the two events that follow it.
  for (const name of ['did-start-navigation', 'will-navigate', 'will-redirect'] as const) {
    webContents.on(name, (event) => {
      events.push(`${name} ${event.url}${event.isSameDocument ? ' within the page' : ''}`)
      if (name !== 'did-start-navigation' && !event.url.startsWith('tavraapp:')) event.preventDefault()
    })
  }
  webContents.on('render-process-gone', () => events.push('gone'))
  webContents.setWindowOpenHandler(({ url }) => {
    events.push(`window ${url}`)
    return { action: 'deny' }
  })
})
// The browser's profile lies in this folder, so the browser has to end before the folder is
// removed.
afterAll(async () => {
  await shell.close()
  await rm(folder, { recursive: true })
})
beforeEach(async () => {
  await window.loadURL('tavraapp://app/index.html')
  // Asked for anew each time, since some tests end or close the page they were given.
  page = await shell.page('Vault')
  // Emptied in place, because the handlers hold on to these very arrays, and after the load, so
  // that nothing it raised is counted.
  for (const list of [events, messages]) list.length = 0
})

interface Bridge {
  address: string
  parts: { numbers: number[] }
  ask(...args: unknown[]): Promise<unknown>
  askNobody(): Promise<unknown>
  refuse(): void
  listen(callback: (...args: unknown[]) => unknown): () => void
}
/**
 * Exists only in the page. Functions given to `page.evaluate` run there from their source text, so
 * they can use this name but no variable of the test.
 */
declare const bridge: Bridge

it('the page gets what its bridge script offers, and can change none of it', async () => {
  // `Reflect` reports a refused change by returning false, where a plain assignment could throw
  // and end the function early.
  const seen = await page.evaluate(async () => {
    const { address, parts, ask, askNobody, refuse } = bridge
    Reflect.set(globalThis, 'bridge', 'taken over')
    Reflect.deleteProperty(globalThis, 'bridge')
    Reflect.set(bridge, 'ask', 'replaced')
    // If the list could be changed, `numbers` would come back as [5, 2].
    parts.numbers.length === 2 && Reflect.set(parts.numbers, 0, 5)
    // Started inside `then`, a call that throws at once, like `refuse`, ends as text just like a
    // promise that rejects.
    const failure = (call: () => unknown) => Promise.resolve().then(call).catch(String)
    return {
      sameObject: bridge.ask === ask,
      address,
      numbers: bridge.parts.numbers,
      answer: await ask('text', undefined, { list: [null, true] }),
      failures: [
        await failure(refuse),
        await failure(() => ask('fail')),
        await failure(() => ask('date')),
        await failure(() => ask(new Map())),
        await failure(askNobody),
      ],
    }
  })
  const prefix = 'Error: Error invoking remote method'
  // The prefix tells where a call failed. The Date is refused when `invoke` packs the result, so
  // it has one; the Map among the arguments has none, as it fails outside `invoke`. The TypeError
  // of `refuse` arrives as a plain Error.
  expect(seen).toEqual({
    sameObject: true,
    address: new URL(page.url()).origin,
    numbers: [1, 2],
    answer: ['text', undefined, { list: [null, true] }, true],
    failures: [
      'Error: not now',
      `${prefix} 'ask': RangeError: Refused.`,
      `${prefix} 'ask': Error: An object could not be cloned.`,
      'Error: An object could not be cloned.',
      `${prefix} 'nobody': Error: No handler registered for 'nobody'`,
    ],
  })
})

it("the page's callbacks hear what the program says until they stop listening", async () => {
  await page.evaluate(() => {
    const stop = bridge.listen(async (...words) => {
      if (words[0] === 'last') stop()
      return words.join(' ')
    })
  })
  // 'last' makes the callback call `stop` and still return, so its reply is expected. 'unheard'
  // follows without a pause and must get none.
  for (const words of [['good', 'news'], ['last'], ['unheard']]) window.webContents.send('news', ...words)
  await expect
    .poll(() => messages)
    .toEqual([
      ['heard', 'good news', 'secret'],
      ['heard', 'last', 'secret'],
    ])
})

// The script calls the numbers 0 to 49 with forged arguments. 'not now' among the answers proves
// that such calls do arrive and reach `refuse`; without it, the checks for what must be absent
// would pass even if nothing had been called.
it('a hostile page reaches no more than its bridge', async () => {
  await window.loadURL('tavraapp://app/hostile')
  const answers = await page.evaluate('attack()')
  expect(answers).toContain('not now')
  expect(answers).not.toContain('secret')
  const names = ['tavraBridge', 'tavraReceive', 'require', 'process']
  expect(await page.evaluate((all) => all.filter((name) => name in globalThis), names)).toEqual([])
  expect(messages).toEqual([])
})

// OUT and APP are short for the outer site and the app's own address, and are replaced in the
// test.
it.each([
  ['a link leads out', () => page.click('text=out'), ['did-start-navigation OUT', 'will-navigate OUT']],
  ['a link opens a window', () => page.click('text=window'), ['window OUT']],
  ['a person opens a link in a tab', () => page.click('text=out', { modifiers: ['ControlOrMeta'] }), ['window OUT']],
  ['a script opens a window', () => page.evaluate("open('https://elsewhere.example/')"), ['window OUT']],
  [
    'the app itself leads out',
    () => page.click('text=moved'),
    ['did-start-navigation APP/moved', 'will-navigate APP/moved', 'will-redirect OUT/moved'],
  ],
  ['a script shows a text of its own', () => page.evaluate('location = URL.createObjectURL(new Blob())'), []],
  [
    'only the address changes',
    () => page.click('text=part'),
    ['did-start-navigation APP/index.html#part within the page'],
  ],
])('the page stays when %s', async (_what, act, expected) => {
  // A new document would lack this mark. It is the main proof where a script shows its own text,
  // since that case expects no event.
  await page.evaluate(() => Reflect.set(globalThis, 'isSame', true))
  await act()
  const told = expected.map((event) => event.replace('APP', 'tavraapp://app').replace(/OUT(?!\/)/, 'OUT/'))
  await expect.poll(() => events).toEqual(told.map((event) => event.replace('OUT', 'https://elsewhere.example')))
  // Fails if the page is left meanwhile.
  expect(
    await page.evaluate(() => new Promise((done) => setTimeout(done, 100, Reflect.get(globalThis, 'isSame')))),
  ).toBe(true)
  // A tab that was opened past the app may exist for a moment until `closeUnasked` closes it.
  await expect.poll(() => page.context().pages()).toHaveLength(1)
})

it('a page that is kept from going on while it loads has loaded', async () => {
  await window.loadURL('tavraapp://app/restless')
  // The form has no fields, so the browser sends it with an empty query, hence the question mark.
  // That `loadURL` has returned at all shows that the refused step didn't make it fail or hang.
  expect(events).toContain('will-navigate https://elsewhere.example/?')
  expect(window.webContents.getURL()).toBe('tavraapp://app/restless')
})

it('a link within the app leads on', async () => {
  await page.click('text=next')
  await page.waitForURL('**/next')
  expect(events).toEqual(['did-start-navigation tavraapp://app/next', 'will-navigate tavraapp://app/next'])
  expect(window.webContents.getURL()).toBe('tavraapp://app/next')
})

it("the app answers the page's requests, and the network all others", async () => {
  // Stands in for the network, behind all that the shell does.
  await page.route('https://outside.example/', (route) =>
    route.fulfill({ body: 'outside', headers: { 'access-control-allow-origin': '*' } }),
  )
  const answers = await page.evaluate(async () => {
    const echo = await fetch('/echo?a=%20', { method: 'PUT', body: 'süß' })
    return [
      echo.status,
      await echo.json(),
      await (await fetch('https://outside.example/')).text(),
      await fetch('/unreachable').catch(String),
      await fetch('/too-long').catch(String),
    ]
  })
  // The handler sees the app's own scheme in both address and origin. The escaped space and the
  // umlauts must come through unchanged.
  const echoed = { url: 'tavraapp://app/echo?a=%20', method: 'PUT', origin: 'tavraapp://app', body: 'süß' }
  // A handler that throws and an answer of 100,000,000 bytes look alike to the page: it gets the
  // browser's general message, not the handler's 'fetch failed'.
  const failure = 'TypeError: Failed to fetch'
  expect(answers).toEqual([207, echoed, 'outside', failure, failure])

  const file = join(folder, 'a file.txt')
  // The space becomes %20 in the file's address, so `net.fetch` has to decode the path before it
  // reads.
  await writeFile(file, 'from the disk')
  expect(await (await shell.runtime.net.fetch(pathToFileURL(file).href)).text()).toBe('from the disk')
})

it('the app decides what the page may do', async () => {
  const { defaultSession } = shell.runtime.session
  const allowed = new Set(['clipboard-sanitized-write'])
  // Reads `allowed` at each question, so a test can change the rights without a new handler.
  defaultSession.setPermissionRequestHandler((contents, permission, answer) =>
    answer(contents === window.webContents && allowed.has(permission)),
  )
  const copy = (text: string) =>
    page.evaluate(
      (copied) =>
        navigator.clipboard.writeText(copied).then(
          () => 'copied',
          ({ name }) => name,
        ),
      text,
    )
  expect(await copy('password')).toBe('copied')
  expect(await shell.person.clipboard.readText()).toBe('password')
  expect(await page.evaluate(() => Notification.requestPermission())).toBe('denied')
  expect(await page.evaluate(() => navigator.clipboard.readText().catch(({ name }) => name))).toBe('NotAllowedError')

  // Only right after a press a page may copy without the right to read, too.
  await window.loadURL('tavraapp://app/copying')
  await expect.poll(() => window.webContents.getURL()).toBe('tavraapp://app/copying#NotAllowedError')
  expect(await shell.person.clipboard.readText()).toBe('password')

  // The same page was allowed to copy a moment ago. An answer that was remembered from then would
  // let this copy through.
  allowed.clear()
  expect(await copy('refused')).toBe('NotAllowedError')
  expect(await shell.runtime.clipboard.readText()).toBe('password')
})

it('a page that hangs can be ended, and another takes its place', async () => {
  await page.evaluate(() => localStorage.setItem('kept', 'yes'))
  // Not awaited, because the loop never returns. The call rejects once the page is ended, and
  // `catch` keeps that from failing the run as an unhandled rejection.
  page.evaluate('for (;;);').catch(() => {})
  window.webContents.forcefullyCrashRenderer()
  await expect.poll(() => events).toEqual(['gone'])
  window.webContents.reload()
  const next = await shell.page('Vault')
  expect(next).not.toBe(page)
  // What was stored belongs to the profile and outlives the page, and the new page must have its
  // bridge again.
  expect(await next.evaluate(() => [localStorage.getItem('kept'), typeof bridge])).toEqual(['yes', 'object'])
  expect(next.context().pages()).toEqual([next])
})

function hideInsteadOfClosing() {
  const hide = (event: Preventable) => {
    event.preventDefault()
    window.hide()
  }
  window.on('close', hide)
  // The window is shared, so a listener left behind would keep it from closing in later tests.
  // `DesktopWindow` doesn't declare `off`, hence the cast.
  onTestFinished(() => void (window as unknown as NodeJS.EventEmitter).off('close', hide))
}

it('a window that hides instead of closing is there again when it is shown', async () => {
  hideInsteadOfClosing()
  window.close()
  const isVisible = () => shell.person.windows().map(({ visible }) => visible)
  expect(isVisible()).toEqual([false])
  // Hidden means only that the app reports it so; the page goes on running and still answers.
  expect(await page.evaluate('1 + 1')).toBe(2)

  // Where people see the browser, they can really close its page.
  await page.close()
  // The window loads its address again by itself, although it is hidden, so that `show` has a page
  // to offer.
  await expect.poll(() => events).toEqual(['did-start-navigation tavraapp://app/index.html'])
  window.show()
  expect(await (await shell.page('Vault')).textContent('text=next')).toBe('next')
  expect(isVisible()).toEqual([true])
})

it('a page that the app has loaded since a person closed the one before is shown as it stands', async () => {
  hideInsteadOfClosing()
  await page.close()
  // Waits until the window has dealt with the closing, so that the app's own load comes after it.
  await expect.poll(() => events).toHaveLength(1)
  await window.loadURL('tavraapp://app/index.html')
  // The spy still calls the real `reload`. It is taken off afterwards because other tests use the
  // same window.
  const reload = vi.spyOn(window.webContents, 'reload')
  onTestFinished(() => reload.mockRestore())
  window.show()
  // A reload would throw away the state of the page that the app has just loaded.
  expect(reload).not.toHaveBeenCalled()
})
