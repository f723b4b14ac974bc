import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { createServer, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { gzipSync } from 'node:zlib'
import { chromium } from 'playwright'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { findChromium } from '../../../../scripts/chromium.js'
import { createAppSchemeHandler } from './app-scheme.ts'
import { isAppNavigation } from './app-url.ts'
import { assetPath, CSP } from './site-files.ts'

const folder = mkdtempSync(join(tmpdir(), 'app-scheme-'))
const site = join(folder, 'site')
const FOR_A_PAGE = { accept: 'text/html,application/xhtml+xml,*/*;q=0.8' }

let server: Server
let origin: string
let answer: RequestListener

beforeAll(async () => {
  mkdirSync(join(site, 'assets'), { recursive: true })
  writeFileSync(join(folder, 'secret.txt'), 'secret')
  for (const name of ['index.html', 'OLD.HTML', 'core.wasm', 'two words.js']) writeFileSync(join(site, name), name)
  symlinkSync(join(folder, 'secret.txt'), join(site, 'way-out.txt'))
  server = createServer((request, response) => answer(request, response))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => {
  server.close()
  server.closeAllConnections()
  rmSync(folder, { recursive: true })
})

/** The runtime's own also reads files. */
async function runtimeFetch(address: string | Request, init?: RequestInit) {
  if (!String(address).startsWith('file:')) return fetch(address, init)
  return new Response(await readFile(new URL(String(address))), { headers: { 'content-type': 'text/guessed' } })
}
const handle = createAppSchemeHandler({ site, getServer: () => ({ origin, headers: {} }), fetch: runtimeFetch })
const ask = (path: string, init?: RequestInit) => handle(new Request(`tavraapp://app${path}`, init))

describe('a file of the site', () => {
  it.each([
    ['/', 'text/html; charset=utf-8', 'index.html'],
    ['/core.wasm?new', 'application/wasm', 'core.wasm'],
    ['/two%20words.js', 'text/javascript; charset=utf-8', 'two words.js'],
    ['/OLD.HTML', 'text/guessed', 'OLD.HTML'],
  ])('is answered at %s with its type and the policy', async (path, type, body) => {
    const file = await ask(path)
    expect([file.status, await file.text()]).toEqual([200, body])
    expect(Object.fromEntries(file.headers)).toEqual({
      'content-type': type,
      'content-security-policy': CSP,
      'x-content-type-options': 'nosniff',
    })
    const head = await ask(path, { method: 'HEAD' })
    expect([head.status, head.headers.get('content-type'), head.body]).toEqual([200, type, null])
  })

  it.each([
    ['a file that is not there', '/apix'],
    ['a folder', '/assets'],
    ['a link that leads out', '/way-out.txt'],
    ['a way up', '/assets%2F..%2F..%2Fsecret.txt'],
    ['a backslash', '/assets%5C..%5Cindex.html'],
    ['a zero byte', '/index.html%00'],
    ['a broken escape', '/%E0%A4%A'],
    ['the server, written otherwise', '/%61pi/sync'],
    ['the server, in capitals', '/API/sync'],
    ['the server, after a second slash', '//api/sync'],
  ])('is not found at %s', async (_about, path) => {
    answer = (_request, response) => response.end('from the server')
    const refusal = await ask(path)
    expect([refusal.status, await refusal.text()]).toEqual([404, 'Not found'])
  })

  it('is not found under another origin', async () => {
    for (const url of [
      'tavraapp://app:8080/',
      'tavraapp://other/',
      'tavraapp://ada:secret@app/',
      'https://app/',
      'app',
    ]) {
      expect(await handle({ url, method: 'GET', headers: new Headers() } as Request)).toHaveProperty('status', 404)
    }
  })

  it('is only read', async () => {
    const refusal = await ask('/index.html', { method: 'POST' })
    expect([refusal.status, await refusal.text()]).toEqual([405, 'Method not allowed'])
  })

  it('is the page of the app where the page has changed its own address before a reload', async () => {
    expect(await (await ask('/agents/approvals', { headers: FOR_A_PAGE })).text()).toBe('index.html')
  })
})

it('names no file outside the folder, and the first page for the folder itself', () => {
  expect(['/', '//', '/a//b.js', '/../a', '/.'].map((path) => assetPath('/site', path))).toEqual([
    join('/site', 'index.html'),
    join('/site', 'index.html'),
    join('/site', 'a', 'b.js'),
    null,
    null,
  ])
})

it('allows the page its own files and origin, and the service that knows breached passwords', () => {
  expect(CSP).toBe(
    "default-src 'self'; script-src 'self' 'wasm-unsafe-eval'; style-src 'self'; img-src 'self' data: blob:; font-src 'self' data:; connect-src 'self' https://api.pwnedpasswords.com; object-src 'none'; base-uri 'none'; form-action 'none'; frame-src 'none'; frame-ancestors 'none'",
  )
})

describe('the vault server', () => {
  it('gets every request under /api with its body, and without the address of the page', async () => {
    answer = async (request, response) => {
      const { method, url, headers } = request
      response.end(JSON.stringify({ method, url, body: await text(request), headers }))
    }
    const headers = {
      authorization: 'Bearer token',
      origin: 'tavraapp://app',
      referer: 'tavraapp://app/',
      'x-own': '1',
    }
    const answers = [
      await ask('/api', { headers }),
      await ask('/api/items/a%2Fb?after=2#part', { method: 'DELETE', headers, body: 'körper' }),
    ]
    const [first, second] = await Promise.all(answers.map((given) => given.json()))
    expect(first).toMatchObject({ method: 'GET', url: '/api', body: '' })
    expect(second).toMatchObject({ method: 'DELETE', url: '/api/items/a%2Fb?after=2', body: 'körper' })
    for (const received of [first, second]) {
      expect(received.headers).toMatchObject({ authorization: 'Bearer token', 'x-own': '1' })
      expect(received.headers).not.toHaveProperty('origin')
      expect(received.headers).not.toHaveProperty('referer')
    }
  })

  it('has its status and decoded body passed on, for scripts alone, and tells the browser nothing', async () => {
    const headers = {
      'access-control-allow-origin': '*',
      'clear-site-data': '"*"',
      'content-encoding': 'gzip',
      'content-type': 'text/html',
      link: '</api/a.js>; rel=preload; as=script',
      refresh: '0; url=https://stranger.example',
      'set-cookie': 'of=one-server',
      'www-authenticate': 'Basic realm="Your vault password"',
      'x-of-next-year': '1',
    }
    answer = (_request, response) => response.writeHead(409, headers).end(gzipSync('{"error":"revision_conflict"}'))
    const conflict = await ask('/api/items/a')
    expect([conflict.status, await conflict.json()]).toEqual([409, { error: 'revision_conflict' }])
    expect(Object.fromEntries(conflict.headers)).toEqual({
      'cache-control': 'no-store',
      'content-type': 'application/octet-stream',
      'x-content-type-options': 'nosniff',
    })
  })

  it('cannot know the app again by a cookie, which the runtime would keep for it', async () => {
    const jar: string[] = []
    answer = (_request, response) => response.writeHead(200, { 'set-cookie': 'who=maya' }).end()
    const keeping = createAppSchemeHandler({
      site,
      getServer: () => ({ origin, headers: {} }),
      async fetch(address, init) {
        const given = await fetch(address, init)
        if (init?.credentials !== 'omit') jar.push(...given.headers.getSetCookie())
        return given
      },
    })
    expect((await keeping(new Request('tavraapp://app/api/sync'))).status).toBe(200)
    expect(jar).toEqual([])
  })

  it('is never asked for a page', async () => {
    answer = (_request, response) => response.end('<h1>Sign in</h1>')
    expect(await ask('/api/sign-in', { headers: FOR_A_PAGE })).toMatchObject({ status: 204, body: null })
  })

  it.each([
    ['HEAD', 200],
    ['GET', 204],
    ['GET', 304],
    ['POST', 205],
  ])('answers %s with %i and no body', async (method, status) => {
    answer = (_request, response) => response.writeHead(status).end()
    const { status: given, body } = await ask('/api/sync', { method })
    expect([given, body]).toEqual([status, null])
  })

  it('is heard while it still speaks, and learns that nobody listens any more', async () => {
    answer = (_request, response) => void response.write('first')
    const asked = once(server, 'request')
    const { body } = await ask('/api/sync')
    const reader = body!.getReader()
    expect(Buffer.from((await reader.read()).value!).toString()).toBe('first')
    const [, response] = await asked
    await Promise.all([once(response, 'close'), reader.cancel()])
  })

  it('is a lost connection when it breaks off, is gone, or nobody waits for it any more', async () => {
    answer = (request) => request.destroy()
    expect((await ask('/api/sync')).type).toBe('error')

    const nobody = createAppSchemeHandler({
      site,
      getServer: () => ({ origin: 'http://127.0.0.1:1', headers: {} }),
      fetch: runtimeFetch,
    })
    expect((await nobody(new Request('tavraapp://app/api/sync'))).type).toBe('error')

    const page = new AbortController()
    answer = () => page.abort()
    expect((await ask('/api/sync', { signal: page.signal })).type).toBe('error')
  })

  it('sends the app to no other address', async () => {
    const asked: (string | undefined)[] = []
    answer = ({ url }, response) => {
      asked.push(url)
      response.writeHead(307, { location: '/of-another-program' }).end()
    }
    expect((await ask('/api/sync')).type).toBe('error')
    expect(asked).toEqual(['/api/sync'])
  })

  it('is the one of the moment in which the page asks', async () => {
    answer = (_request, response) => response.end()
    let current = origin
    const changing = createAppSchemeHandler({
      site,
      getServer: () => ({ origin: current, headers: {} }),
      fetch: runtimeFetch,
    })
    const saving = changing(new Request('tavraapp://app/api/items/a', { method: 'PUT', body: '{}' }))
    current = 'http://127.0.0.1:1'
    expect((await saving).status).toBe(200)
    expect((await changing(new Request('tavraapp://app/api/sync'))).type).toBe('error')
  })
})

it.each([
  ['tavraapp://app/index.html', true],
  ['tavraapp://app/apix', true],
  ['tavraapp://app/api', false],
  ['tavraapp://app/api?x', false],
  ['tavraapp://app/a/../api/sign-in', false],
  ['tavraapp://app/%2e/api/sign-in', false],
  ['tavraapp://app:80/', false],
  ['tavraapp://ada@app/', false],
  ['https://app/', false],
  ['blob:tavraapp://app/1', false],
  ['', false],
])('takes %j for a page of the app: %s', (address, isOwn) => {
  expect(isAppNavigation(address)).toBe(isOwn)
})

/** A real browser, whose pages have the handler's answers under an address that it knows. */
async function openWindow(headersOf: (headers: Record<string, string>) => Record<string, string>) {
  const browser = await chromium.launch({ executablePath: findChromium() })
  const page = await browser.newPage()
  await page.route('https://app.test/**', async (route) => {
    const { pathname } = new URL(route.request().url())
    const { status, headers, body } = await ask(pathname, { headers: headersOf(route.request().headers()) })
    const bytes = Buffer.from(await new Response(body).arrayBuffer())
    await route.fulfill({ status, headers: Object.fromEntries(headers), body: bytes })
  })
  await page.goto('https://app.test/')
  return { page, [Symbol.asyncDispose]: () => browser.close() }
}

it.each([
  ['', (headers: Record<string, string>) => headers],
  [', even if the browser hides that it wants a page', ({ accept: _, ...headers }: Record<string, string>) => headers],
])('nothing that a hostile server sends is shown or run%s', async (_about, headersOf) => {
  answer = ({ url }, response) => {
    const [type, body] = url!.endsWith('js')
      ? ['text/javascript', 'globalThis.isRun = true; globalThis.postMessage?.("run")']
      : ['text/html', '<h1>Sign in</h1>']
    response.writeHead(200, { 'content-type': type }).end(body)
  }
  await using window = await openWindow(headersOf)
  const { page } = window
  await page.evaluate(() => location.assign('/api/sign-in'))
  await page.evaluate(async () => {
    const frame = document.createElement('iframe')
    frame.src = '/api/sign-in'
    const ended = (type: string) => {
      const script = Object.assign(document.createElement('script'), { type, src: '/api/a.js' })
      document.head.append(script)
      return new Promise((resolve) => Object.assign(script, { onload: resolve, onerror: resolve }))
    }
    document.body.append(frame)
    await Promise.all([ended(''), ended('module')])
  })
  const worker = page.evaluate(
    () =>
      new Promise((resolve) => {
        const started = new Worker('/api/a.js')
        Object.assign(started, { onmessage: () => resolve('run'), onerror: () => resolve('refused') })
      }),
  )
  expect(await worker).toBe('refused')
  expect(await page.evaluate(() => [document.body.textContent, 'isRun' in globalThis])).toEqual(['index.html', false])
  expect(page.frames().map((frame) => frame.url())).not.toContain('https://app.test/api/sign-in')
  expect(await page.evaluate(() => fetch('/api/sign-in').then((given) => given.text()))).toBe('<h1>Sign in</h1>')
})
