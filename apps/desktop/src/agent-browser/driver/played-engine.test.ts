/** What only Electron does and asks, on a played engine. */
import { createHash } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { beforeEach, expect, it, vi } from 'vitest'
import type { DesktopRuntime, OutgoingRequest, WindowOptions } from '../../runtime/desktop-runtime.ts'
import type { BrowserDriver, PageRequest } from './browser-driver.ts'
import { createEngineDriverFactory } from './engine-driver.ts'
import { SETTLE_QUIET_MS } from './page-loads.ts'

const SHOP = 'https://shop.example'

type Handler = (...args: unknown[]) => unknown

/** Keeps what the driver has set, by what it decides about. */
const handlers: Record<string, Handler> = {}
/**
 * Stands in for one of the engine's setters and files the handler under a name. After the driver
 * has called setPermissionCheckHandler(fn), a test reaches fn as handlers['permission check'] and
 * calls it as the engine would.
 */
const setter = (name: string) => (handler: Handler) => void Object.assign(handlers, { [name]: handler })
const wiped: string[] = []
/**
 * The window and the session write to the same list, so a test can compare the order of steps
 * across both.
 */
const wiping = (name: string) => async () => void wiped.push(name)

class PlayedSession extends EventEmitter {
  setPermissionRequestHandler = setter('permission request')
  setPermissionCheckHandler = setter('permission check')
  setDevicePermissionHandler = setter('device')
  webRequest = { onBeforeRequest: setter('request') }
  clearStorageData = wiping('storage')
  clearCache = wiping('cache')
  clearAuthCache = wiping('passwords')
  closeAllConnections = wiping('connections')
}

class PlayedWindow extends EventEmitter {
  webContents = Object.assign(new EventEmitter(), {
    setWindowOpenHandler: setter('window'),
    navigationHistory: { clear() {} },
    setWebRTCIPHandlingPolicy: vi.fn(),
    // Read from the variable at each call, so a test can change the answer while a window is
    // already open.
    isLoading: () => isLoading,
    getURL: () => '',
  })
  isGone = false
  constructor(options: WindowOptions) {
    super()
    // The driver makes its windows itself, so each one has to put itself within reach of the
    // tests. After a second window is made, this variable means that one.
    window = this
    partition = options.webPreferences?.partition
  }
  isDestroyed = () => this.isGone
  setTitle() {}
  /**
   * Only notes the call. It neither sets isGone nor emits 'closed', so a second destroy() of the
   * driver still finds a window to destroy.
   */
  destroy = wiping('window')
  async loadURL(url: string) {
    // Each address starts a navigation, but a single one arrives at the end. With goesOn empty,
    // that is the page asked for. With one entry, the last start has another address, and the
    // arrival counts for that.
    for (const next of [url, ...goesOn]) {
      this.webContents.emit('did-start-navigation', { url: next, isMainFrame: true, isSameDocument: false })
    }
    this.webContents.emit('did-navigate')
  }
}

let isLoading = false
/** Where the page goes by itself before another has come. */
const goesOn: string[] = []
let window: PlayedWindow
let partition: string | undefined
let session: PlayedSession
let driver: BrowserDriver
const asked: PageRequest[] = []

beforeEach(async () => {
  // Emptied in place, since the lists are constants that the played classes and the gate below
  // keep using. isLoading isn't among them: a test that sets it has to set it back.
  for (const list of [asked, wiped, goesOn]) list.length = 0
  session = new PlayedSession()
  const engine = { app: new EventEmitter(), BrowserWindow: PlayedWindow, session: { fromPartition: () => session } }
  const createDriver = createEngineDriverFactory({ engine: engine as unknown as DesktopRuntime })
  driver = await createDriver({
    partition: 'tavra-browser-1',
    allowNavigation: () => true,
    // push returns the new length, which is at least 1. So the request is noted and allowed in one
    // go.
    allowRequest: (request) => asked.push(request) > 0,
  })
})

function isCancelled(request: Partial<OutgoingRequest>): boolean {
  const answer = vi.fn()
  handlers.request!({ method: 'GET', resourceType: 'image', ...request }, answer)
  // Read right after the handler has returned, so the handler has to answer at once. Without an
  // answer this is undefined, which fails a check for false as well as one for true.
  return answer.mock.lastCall?.[0].cancel
}

it.each(['login', 'select-client-certificate'])('answers a site that asks for a %s with nothing', (question) => {
  const preventDefault = vi.fn()
  const answer = vi.fn()
  window.webContents.emit(question, { preventDefault }, {}, [{ subjectName: 'Ada' }], answer)
  // One call each, without arguments: the engine's own handling is stopped, and the site gets
  // neither a password nor the offered certificate.
  expect([preventDefault.mock.calls, answer.mock.calls]).toEqual([[[]], [[]]])
})

it('refuses permissions, devices, windows, downloads and calls past the gate', () => {
  const answer = vi.fn()
  handlers['permission request']!({}, 'media', answer)
  expect(answer).toHaveBeenCalledExactlyOnceWith(false)
  expect([handlers['permission check']!(), handlers.device!(), handlers.window!({ url: SHOP })]).toEqual([
    false,
    false,
    { action: 'deny' },
  ])
  const preventDefault = vi.fn()
  session.emit('will-download', { preventDefault })
  window.webContents.emit('will-attach-webview', { preventDefault })
  expect(preventDefault).toHaveBeenCalledTimes(2)
  expect(window.webContents.setWebRTCIPHandlingPolicy).toHaveBeenCalledWith('disable_non_proxied_udp')
})

// The FTP address is in capitals, so that the scheme has to be recognised in any case. The last
// one has no scheme at all.
it.each(['data:,x', 'blob:https://shop.example/1', 'file:///etc/hosts', 'about:blank', 'FTP://shop.example/', 'none'])(
  'sends nothing to %s, and asks nobody',
  (url) => {
    expect([isCancelled({ url }), asked]).toEqual([true, []])
  },
)

const bytes = (text: string) => ({ bytes: Buffer.from(text) })
const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')

// Parts are hashed in a row, so 'a=' and '1' give the digest of 'a=1'. A POST without a body gets
// the digest of nothing, while a GET gets null. One file or blob among the parts makes the whole
// digest null, and so does a single byte more than 2 ** 22.
it.each([
  ['a body in parts', 'POST', [bytes('a='), bytes('1')], sha256('a=1')],
  ['no body where there could be one', 'POST', undefined, sha256('')],
  ['no body', 'GET', undefined, null],
  ['a file', 'POST', [bytes('a='), { file: '/home/ada/letter.txt' }], null],
  ['a blob', 'POST', [{ blobUUID: '1' }], null],
  ['more than any form', 'POST', [{ bytes: Buffer.alloc(2 ** 22 + 1) }], null],
])('tells the gate what a request with %s holds', (_what, method, uploadData, bodyDigest) => {
  const request = { url: 'WSS://shop.example/', method, resourceType: 'xhr' as const }
  expect(isCancelled({ ...request, ...(uploadData && { uploadData }) })).toBe(false)
  // The address reaches the gate as it was written, with its scheme in capitals.
  expect(asked).toEqual([{ ...request, navigation: false, bodyDigest }])
})

it('lets no page push the title of its window off the screen', () => {
  const preventDefault = vi.fn()
  window.webContents.emit('content-bounds-updated', { preventDefault }, { x: 0, y: -40, width: 800, height: 600 })
  expect(preventDefault).toHaveBeenCalledOnce()
})

it.each<[string, string, Partial<PageRequest>]>([
  ['the page itself', '/', { resourceType: 'mainFrame', navigation: true }],
  ['where its site leads it', '/login', { resourceType: 'mainFrame', navigation: true, isRedirect: true }],
  ['what it only has fetched ahead', '/cart/delete', { resourceType: 'other', navigation: false }],
])('tells the gate %s', async (_what, path, expected) => {
  // Sets the address the page was last seen to go to. The engine calls all three requests below
  // 'mainFrame', and only a comparison with that address tells them apart. /cart/delete was never
  // announced by an event, so it becomes 'other'.
  await driver.navigate(`${SHOP}/`)
  const isMainFrame = true
  if (expected.isRedirect) window.webContents.emit('will-redirect', { url: SHOP + path, isMainFrame })
  isCancelled({ url: SHOP + path, resourceType: 'mainFrame' })
  expect(asked).toEqual([{ url: SHOP + path, method: 'GET', bodyDigest: null, ...expected }])
})

it('waits for a page that sets out right after the one before it has come', async () => {
  await driver.navigate(SHOP)
  let hasCome = false
  const settled = driver.settle().then((isThere) => [isThere, hasCome])
  // Lets settle() find nothing loading and enter its quiet wait. Only then does the next page set
  // out, so it is the second look, after 200 ms, that has to notice it. That page ends after 400
  // ms, and hasCome shows whether settle() has waited for it.
  await new Promise(setImmediate)
  isLoading = true
  setTimeout(() => {
    isLoading = false
    hasCome = true
    window.webContents.emit('did-stop-loading')
  }, 2 * SETTLE_QUIET_MS)
  expect(await settled).toEqual([true, true])
})

it("doesn't take a page that goes elsewhere at the same moment for the one that was asked for", async () => {
  // The second start has an address other than the wanted one, so the arrival isn't counted as the
  // page asked for, and navigate() returns false.
  goesOn.push('https://shop.example/reloaded')
  expect(await driver.navigate('https://shop.example/')).toBe(false)
})

it('opens another window when a page has closed its own, until the session ends', async () => {
  // Kept aside, because the next window to be made takes over the variable.
  const closed = window
  // Set before the event, so that a listener which asks isDestroyed() already hears the truth.
  closed.isGone = true
  closed.emit('closed')
  driver.reveal()
  await expect(driver.call('1')).rejects.toThrow('there is no page')
  expect(driver.url()).toBe('')
  expect(await driver.navigate('https://shop.example/')).toBe(true)
  expect(window).not.toBe(closed)
  await driver.destroy()
  expect(await driver.navigate('https://shop.example/')).toBe(false)
})

it('wipes the profile after its window', async () => {
  expect(partition).toBe('tavra-browser-1')
  await driver.destroy()
  // The order is part of the check: the window has to go before the first thing is wiped.
  expect(wiped).toEqual(['window', 'storage', 'cache', 'passwords', 'connections'])
  session.clearCache = () => Promise.reject(new Error('gone'))
  wiped.length = 0
  await driver.destroy()
  // A rejected clearCache() makes neither destroy() reject nor the connections stay open.
  expect(wiped).toEqual(['window', 'storage', 'connections'])
})
