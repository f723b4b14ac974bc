/*
 * Runs the web host on real ports and checks what reaches the browser and what reaches the vault
 * server. The first half puts a small echo in the vault's place, to see which paths go there, how
 * files are cached and which names are answered. The second half puts the proxy in front of a
 * separate server that plays the vault, often one that misbehaves. Requests whose exact path or
 * headers matter are written to a socket by hand, the rest use fetch. Every server started through
 * `listen` is closed after its test.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener, type Server } from 'node:http'
import { createServer as createHttpsServer } from 'node:https'
import { type AddressInfo, connect, createServer as createTcpServer } from 'node:net'
import { networkInterfaces, tmpdir } from 'node:os'
import { join } from 'node:path'
import { setDefaultCACertificates } from 'node:tls'
import { afterAll, afterEach, beforeAll, describe, expect, it } from 'vitest'
import { aCertificateAuthority } from '../../server/test/certificates.ts'
import { passDataOn } from './data-answers.ts'
import { createVaultProxy } from './vault-proxy.ts'
import { createWebHost } from './web-host.ts'

let files: string
/**
 * Filled by `listen` and emptied after each test.
 */
const servers: Server[] = []

beforeAll(() => {
  files = mkdtempSync(join(tmpdir(), 'web-host-'))
  mkdirSync(join(files, 'assets'))
  writeFileSync(join(files, 'index.html'), '<title>app</title>')
  // Six characters a hundred times over make the 600 that a test below expects. The folder assets/
  // is what earns the file its lasting cache header.
  writeFileSync(join(files, 'assets/app-1a2b.js'), 'let a\n'.repeat(100))
})
afterAll(() => rmSync(files, { recursive: true }))
afterEach(() => {
  // `splice(0)` empties the list and hands over what was in it, so no server is closed again after
  // the next test. Connections that fetch keeps alive would hold a server open, so they are ended
  // too.
  for (const server of servers.splice(0)) server.close().closeAllConnections()
})

async function listen(server: Server, host = '127.0.0.1'): Promise<string> {
  servers.push(server)
  await new Promise<void>((done) => server.listen(0, host, done))
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

/** Answers with the path and the body of the request. */
const echo: RequestListener = (request, response) => {
  // Marks an answer as the vault's: a path that the web host answers itself lacks this header. It
  // has to be set before the body flows, because the first chunk sends the headers.
  response.setHeader('x-vault', request.url!)
  request.pipe(response)
}

/** Sends a request exactly as written, since fetch would tidy up its path and headers. */
function send(origin: string, text: string): Promise<string> {
  return new Promise((resolve, reject) => {
    let answer = ''
    const socket = connect(Number(new URL(origin).port), '127.0.0.1', () => socket.write(text))
    socket.on('data', (data) => {
      answer += data
    })
    // Resolves only when the connection closes, so a request sent this way has to ask for
    // `connection: close`, or the test would wait for the server to give up.
    socket.on('close', () => resolve(answer)).on('error', reject)
  })
}

describe('the web host', () => {
  // The near misses matter most: /apiary merely begins like /api, and /oauth/consent is a page of
  // the web app although /oauth/token belongs to the vault.
  it.each([
    ['/api/sync?after=0', true],
    ['/healthz', true],
    ['/oauth/token', true],
    ['/.well-known/openid-configuration', true],
    ['/oauth/consent?client_id=a', false],
    ['/apiary', false],
    ['/agents/approvals/abc.def', false],
  ])('%s belongs to the vault server: %s', async (path, toVault) => {
    const origin = await listen(createWebHost({ files, vault: echo }))
    const answer = await fetch(origin + path)
    expect(answer.headers.get('x-vault')).toBe(toVault ? path : null)
    // An address that is neither the vault's nor a file gets the app's page, which does its own
    // routing.
    if (!toVault) expect(await answer.text()).toBe('<title>app</title>')
  })

  it('lets browsers keep hashed files for good and everything else not', async () => {
    const origin = await listen(createWebHost({ files, vault: echo }))
    const script = await fetch(`${origin}/assets/app-1a2b.js`, { headers: { 'accept-encoding': 'br' } })
    expect(script.headers.get('content-type')).toBe('text/javascript; charset=utf-8')
    expect(script.headers.get('cache-control')).toContain('immutable')
    expect(script.headers.get('content-encoding')).toBe('br')
    // fetch has already unpacked the Brotli body, so this is the length of the original text.
    expect(await script.text()).toHaveLength(600)

    const page = await fetch(`${origin}/`)
    expect(page.headers.get('cache-control')).toBe('no-cache')
    expect(page.headers.get('content-security-policy')).toBe("frame-ancestors 'none'")
    expect(page.headers.get('x-content-type-options')).toBe('nosniff')
    expect(page.headers.get('referrer-policy')).toBe('no-referrer')
    expect(page.headers.get('cross-origin-opener-policy')).toBe('same-origin')

    // A missing file under assets/ must not get the app's page, or a browser would take HTML for
    // the script it asked for.
    expect((await fetch(`${origin}/assets/app-gone.js`)).status).toBe(404)
    expect((await fetch(origin, { method: 'POST' })).status).toBe(405)
  })

  it('sends pages, but no request for the vault server, from 127.0.0.1 to the name that passkeys need', async () => {
    const origin = await listen(createWebHost({ files, vault: echo, origin: 'http://localhost:4173' }))
    // The path starts with two slashes on purpose. Sent back alone as the location,
    // //evil.example/ would lead the browser to that host. With the own origin in front, it
    // remains a path.
    const page = await fetch(`${origin}//evil.example/?new=login`, { redirect: 'manual' })
    expect(page.headers.get('location')).toBe('http://localhost:4173//evil.example/?new=login')
    expect((await fetch(`${origin}/api/sync`, { redirect: 'manual' })).status).toBe(200)
  })

  // Only host names are compared, so the port 8443 plays no part in what is accepted.
  const OWN = { origin: 'https://vault.example', otherOrigins: ['https://accounts.example:8443'] }
  it.each([
    ['the host of its origin', 'vault.example', '/', 200],
    ['the same with a port, in capitals', 'VAULT.example:443', '/api/sync', 200],
    ['the accounts site', 'accounts.example', '/v1/session', 200],
    ['localhost, for the machine itself', 'localhost:8080', '/api/sync', 200],
    ['127.0.0.1', '127.0.0.1:4173', '/api/sync', 200],
    ['a website that points its name to this machine', 'evil.example:4173', '/api/sync', 421],
    ['that website, asking for a page', 'evil.example:4173', '/', 421],
    ['a name that only begins like an own one', 'localhost.evil.example', '/', 421],
    ['an IPv6 address', '[::1]:4173', '/', 421],
    ['a network address, as health checks do', '10.0.0.7:4173', '/healthz', 200],
  ])('asked for %s (%s%s), answers %i', async (_about, host, path, status) => {
    const origin = await listen(createWebHost({ files, vault: echo, ...OWN }))
    const answer = await send(origin, `GET ${path} HTTP/1.1\r\nhost: ${host}\r\nconnection: close\r\n\r\n`)
    expect(answer).toContain(`HTTP/1.1 ${status} `)
  })

  it.each([
    ['https://vault.example', 'max-age=31536000'],
    ['http://localhost:4173', null],
  ])('at %s, tells browsers about strict transport with every answer: %s', async (own, header) => {
    const origin = await listen(createWebHost({ files, vault: echo, origin: own }))
    // One path for each kind of answer: the app's page, the vault's answer and a missing file.
    // Redirects aren't followed, so that the headers seen are those of this host's first answer.
    for (const path of ['/', '/api/sync', '/assets/app-gone.js']) {
      const { headers } = await fetch(origin + path, { redirect: 'manual' })
      expect(headers.get('strict-transport-security')).toBe(header)
    }
  })

  it('ends a connection that sends a flood of requests without reading the answers', async () => {
    const origin = await listen(createWebHost({ files, vault: echo }))
    // A thousand requests go out in one write, without waiting for an answer.
    const flood = 'GET /assets/app-1a2b.js HTTP/1.1\r\nhost: a\r\n\r\n'.repeat(1000)
    const last = 'GET / HTTP/1.1\r\nhost: a\r\nconnection: close\r\n\r\n'
    // The last request would get the app's page only if the host had worked through the whole
    // flood. A reset makes `send` reject, which counts as an ended connection too.
    expect(await send(origin, flood + last).catch(() => 'reset')).not.toContain('<title>app</title>')
  })

  it('never leaves its folder', async () => {
    const origin = await listen(createWebHost({ files, vault: echo }))
    // fetch would resolve the dots before sending. Written by hand they reach the host, which
    // treats the path like any other unknown address.
    const answer = await send(origin, 'GET /../../../../../etc/passwd HTTP/1.1\r\nhost: a\r\nconnection: close\r\n\r\n')
    expect(answer).toContain('<title>app</title>')
  })
})

describe('in front of a vault server elsewhere', () => {
  // A GET is one of the methods whose body Node frames only when told to. If the proxy dropped
  // `transfer-encoding`, the body would follow the request bare, and the vault server would read
  // it as a second request with a forged caller address.
  it('never lets a body pass for a request of its own', async () => {
    const asked: string[] = []
    const vault = createServer((request, response) => {
      asked.push(request.url!)
      request.pipe(response)
    })
    const origin = await listen(createWebHost({ files, vault: createVaultProxy(await listen(vault)) }))
    const hidden = 'GET /api/hidden HTTP/1.1\r\nhost: a\r\nx-forwarded-for: 203.0.113.7\r\n\r\n'
    const headers = 'host: a\r\nconnection: close\r\ntransfer-encoding: chunked'
    // A chunk begins with its length in hexadecimal: the 67 characters of `hidden` are announced
    // as 43. The chunk of length 0 ends the body.
    const chunk = `${hidden.length.toString(16)}\r\n${hidden}\r\n0\r\n\r\n`
    expect(await send(origin, `GET /api/sync HTTP/1.1\r\n${headers}\r\n\r\n${chunk}`)).toContain(hidden)
    // One entry proves that the hidden request arrived as mere data.
    expect(asked).toEqual(['/api/sync'])
  })

  const said = { 'x-forwarded-for': '203.0.113.7', 'x-forwarded-proto': 'https' }
  const seen = { 'x-forwarded-for': '127.0.0.1', 'x-forwarded-proto': 'http' }
  // With `trustProxy`, the headers of the message are laid over the proxy's own findings. So given
  // ones win, and missing ones are still filled in, as the third case shows.
  it.each([
    ['replaces what a caller says of its own address', {}, said, seen],
    ['passes on what a trusted proxy says of the caller', { trustProxy: true }, said, said],
    ['names the caller itself when no proxy does', { trustProxy: true }, {}, seen],
  ])('%s', async (_about, options, sent, received) => {
    const vault = await listen(createServer((request, response) => response.end(JSON.stringify(request.headers))))
    const origin = await listen(createWebHost({ files, vault: createVaultProxy(vault, options) }))
    const answer = await fetch(`${origin}/api/sync`, { headers: { ...sent, authorization: 'Bearer a' } })
    expect(await answer.json()).toMatchObject({ ...received, authorization: 'Bearer a' })
  })

  describe('at the vault’s own name', () => {
    /** Returns what somebody gets when the vault server answers with these headers. */
    async function ask(sent: Record<string, string>, { status = 200, host = 'vault.example', accept = '*/*' } = {}) {
      // Plays a vault server that answers every request with a sign-in page and the headers under
      // test.
      const vault = await listen(
        createServer((_, response) => response.writeHead(status, sent).end('<h1>Sign in</h1>')),
      )
      const passOn = passDataOn('https://vault.example', 'https://accounts.example')
      const origin = await listen(createWebHost({ files, vault: createVaultProxy(vault, { passOn }) }))
      const request = `GET /api/a HTTP/1.1\r\nhost: ${host}\r\naccept: ${accept}\r\nconnection: close\r\n\r\n`
      const [head = '', body] = (await send(origin, request)).split('\r\n\r\n')
      const [first, ...lines] = head.split('\r\n')
      // Leaves out what Node adds for the connection itself. Sorting makes the order of the
      // headers irrelevant.
      const headers = lines.filter((line) => !/^(date|connection|transfer-encoding):/i.test(line))
      return { status: Number(first!.split(' ')[1]), headers: headers.sort(), body }
    }
    // Expected at the vault's own name even though the vault server sends neither of them.
    const ALWAYS = ['cache-control: no-store', 'x-content-type-options: nosniff']
    // Holds commas, several parameters and a second scheme, so a check that splits the value
    // carelessly would fail here.
    const BEARER = 'Bearer realm="a", error="b", DPoP algs="ES256"'

    // Each case gives what the vault server sends and what may arrive besides the headers in
    // `ALWAYS`. Any type but JSON, or none, arrives as application/octet-stream, which a browser
    // won't show as a page. One Basic challenge makes the whole `www-authenticate` header
    // disappear, with the Bearer part beside it.
    it.each<[string, Record<string, string>, string[]]>([
      [
        'data',
        { 'content-type': 'application/json; charset=utf-8' },
        ['content-type: application/json; charset=utf-8'],
      ],
      ['a page', { 'content-type': 'text/html' }, ['content-type: application/octet-stream']],
      ['a script', { 'content-type': 'text/javascript' }, ['content-type: application/octet-stream']],
      [
        'orders to the browser',
        { 'clear-site-data': '"storage"', 'set-cookie': 'a=b', refresh: '0; url=/', link: '</a>; rel=preload' },
        ['content-type: application/octet-stream'],
      ],
      [
        'what AI apps have to prove',
        { 'content-type': 'application/json', 'www-authenticate': BEARER },
        ['content-type: application/json', `www-authenticate: ${BEARER}`],
      ],
      [
        'a question for the password',
        { 'content-type': 'application/json', 'www-authenticate': `${BEARER}, Basic realm="Vault password"` },
        ['content-type: application/json'],
      ],
      ['a way to another site', { location: 'https://evil.example/' }, ['content-type: application/octet-stream']],
    ])('passes on %s only as far as the API needs it', async (_about, sent, received) => {
      // `toMatchObject` compares arrays in full length, so a header that slips through fails the
      // case as well.
      expect(await ask(sent)).toMatchObject({ status: 200, headers: [...ALWAYS, ...received].sort() })
    })

    it('shows people no page but its own', async () => {
      // Browsers ask for text/html when a person opens an address, and this is how such a visit is
      // told from a call to the API.
      const person = { accept: 'text/html,*/*' }
      const shown = await ask({ 'content-type': 'text/html' }, person)
      expect(shown).toMatchObject({
        status: 406,
        headers: [...ALWAYS, 'content-type: text/plain; charset=utf-8'].sort(),
      })
      expect(shown.body).not.toContain('Sign in')
      // A redirect to a page of the own origin has to survive, since signing in to other apps
      // leads through the consent page. The next check shows that another origin gets 406 instead.
      const location = 'https://vault.example/oauth/consent?client_id=a'
      expect(await ask({ location }, { ...person, status: 302 })).toMatchObject({
        status: 302,
        headers: [...ALWAYS, `location: ${location}`].sort(),
      })
      expect(await ask({ location: 'https://evil.example/' }, { ...person, status: 302 })).toMatchObject({
        status: 406,
      })
    })

    it('leaves the accounts site its pages and sessions', async () => {
      const sent = { 'content-type': 'text/html', 'set-cookie': 'a=b' }
      const { headers } = await ask(sent, { host: 'accounts.example', accept: 'text/html' })
      // Under the name of the accounts site the answer stays as it was sent: the page type and the
      // cookie arrive, and the headers in `ALWAYS` aren't added.
      expect(headers).toEqual(['content-type: text/html', 'set-cookie: a=b'])
    })
  })

  it('reaches it over HTTPS by its own name, whatever name people use', async () => {
    const { issue } = await aCertificateAuthority()
    const { ca, ...identity } = await issue({ type: 'dns', value: 'localhost' })
    // The proxy takes no option for certificates, so the test's authority has to become one of
    // Node's defaults.
    setDefaultCACertificates([ca])
    // The address from `listen` says http, so only its port is used.
    const { port } = new URL(await listen(createHttpsServer(identity, echo)))
    const origin = await listen(createWebHost({ files, vault: createVaultProxy(`https://localhost:${port}`) }))
    // The certificate is for localhost, while the Host header says vault.example. Without its
    // explicit `servername`, the proxy would check the certificate against the wrong name and
    // fail.
    const request = 'GET /api/sync HTTP/1.1\r\nhost: vault.example\r\nconnection: close\r\n\r\n'
    expect(await send(origin, request)).toContain('x-vault: /api/sync')
  })

  const hasIpv6 = Object.values(networkInterfaces()).some((addresses) =>
    addresses?.some(({ address }) => address === '::1'),
  )
  it.runIf(hasIpv6)('reaches it at an IPv6 address', async () => {
    const vault = await listen(createServer(echo), '::1')
    // The brackets are needed in the URL, and the proxy has to remove them before it connects.
    const origin = await listen(createWebHost({ files, vault: createVaultProxy(vault.replace('127.0.0.1', '[::1]')) }))
    expect((await fetch(`${origin}/api/sync`)).headers.get('x-vault')).toBe('/api/sync')
  })

  // Node reports the last of these as an 'upgrade', because it has both upgrade headers, and not
  // as a 'response'. The proxy has to refuse on either event.
  it.each([
    '099 Low\r\ncontent-length: 5',
    '000 None\r\ncontent-length: 0',
    '101 Switching Protocols',
    '101 Switching Protocols\r\nconnection: upgrade\r\nupgrade: websocket',
  ])('goes on when that answers with a status that ends no answer: %j', async (head) => {
    // A bare TCP server, since Node's HTTP server wouldn't write a status below 100. The empty
    // error handler is needed because the proxy destroys the connection, and an unhandled reset
    // would bring down the test.
    const vault = createTcpServer((socket) => {
      socket.on('error', () => {}).once('data', () => socket.write(`HTTP/1.1 ${head}\r\n\r\n`))
    })
    await new Promise<void>((done) => vault.listen(0, '127.0.0.1', done))
    const address = `http://127.0.0.1:${(vault.address() as AddressInfo).port}`
    // Undefined selects the default, `passAllOn`. The refusal has to come before either function
    // sees the answer.
    for (const passOn of [undefined, passDataOn('https://vault.example')]) {
      const origin = await listen(createWebHost({ files, vault: createVaultProxy(address, { passOn }) }))
      const refused = await fetch(`${origin}/api/sync`)
      expect(refused.status).toBe(502)
      expect(await refused.json()).toMatchObject({ error: 'server_unavailable' })
    }
    // Ends only once the proxy has left all its connections.
    await new Promise((done) => vault.close(done))
  })

  it('passes bodies both ways and says when the server is away', async () => {
    const vault = createServer(echo)
    const origin = await listen(createWebHost({ files, vault: createVaultProxy(await listen(vault)) }))
    // Large enough to travel in several pieces, so it shows that bodies stream through whole.
    const body = 'x'.repeat(300_000)
    const answer = await fetch(`${origin}/api/items/a%2Fb`, { method: 'PUT', body })
    // The encoded slash must stay encoded. Decoded, it would turn one item's name into two path
    // segments.
    expect(answer.headers.get('x-vault')).toBe('/api/items/a%2Fb')
    expect(await answer.text()).toBe(body)

    // Ends the kept-alive connections too, so that the next request finds nobody at the port and
    // the proxy has to answer for itself.
    vault.close().closeAllConnections()
    const refused = await fetch(`${origin}/api/sync`)
    expect(refused.status).toBe(502)
    expect(await refused.json()).toMatchObject({ error: 'server_unavailable' })
  })
})
