/** Pages that speak over a socket, in Chromium. */
import { createHash } from 'node:crypto'
import { createServer } from 'node:http'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { aRealBrowser } from './test/a-real-browser.ts'
import { SOCKETS } from './test/sites/sockets.ts'

let browser: Awaited<ReturnType<typeof aRealBrowser>>
let session: Awaited<ReturnType<typeof browser.startSession>>
let origin: string
/** How many messages have come over sockets. */
let heard = 0
/**
 * A path that is not among SOCKETS gets a plain page with a Save button, which the last test
 * relies on.
 */
const server = createServer(({ url }, response) => {
  const page = SOCKETS.find(({ path }) => path === url)
  response.setHeader('content-type', 'text/html; charset=utf-8').end(page?.html ?? '<h1>Note</h1><button>Save</button>')
})
server.on('upgrade', ({ headers }, socket) => {
  const { 'sec-websocket-key': asked, 'sec-websocket-protocol': protocol } = headers
  // The WebSocket handshake wants the SHA-1 of the browser's key joined to this fixed text, in
  // base64. With any other value the browser drops the connection.
  const key = createHash('sha1').update(`${asked}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`).digest('base64')
  const lines = [
    'HTTP/1.1 101 Switching Protocols',
    'Upgrade: websocket',
    'Connection: Upgrade',
    `Sec-WebSocket-Accept: ${key}`,
  ]
  // The protocol goes back only if the page asked for one, as a browser refuses one it did not ask
  // for. The empty line ends the headers.
  socket.write(`${[...lines, ...(protocol ? [`Sec-WebSocket-Protocol: ${protocol}`] : [])].join('\r\n')}\r\n\r\n`)
  // The first byte of a text. Others close the socket.
  const isText = ([first]: Buffer) => first === 0x81
  // 0x81 marks a whole text message, while a closing frame starts with 0x88 and is not counted.
  // Without a listener, an error on the socket would end the test process.
  socket.on('data', (data) => void (isText(data) && heard++)).on('error', () => {})
})

beforeAll(async () => {
  // Port 0 lets the system choose a free one, so the address is known only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  origin = `http://127.0.0.1:${(server.address() as { port: number }).port}`
  browser = await aRealBrowser()
  session = await browser.startSession({ allowedHosts: ['127.0.0.1'] }, '')
})
// The browser goes first, since closeAllConnections leaves out connections that were upgraded to
// sockets.
afterAll(async () => {
  await browser.close()
  server.closeAllConnections()
  server.close()
})

it.each(SOCKETS)('asks before a press that may send anything: $name', async ({ path, does }) => {
  for (const { steps } of does) {
    await session.open(origin + path)
    for (const [what, which, text = ''] of steps.slice(0, -1)) {
      expect(what).toBe('type')
      // Typing may need a yes as well, and is then done again. The press at the end is the one
      // step whose question is checked.
      if (!(await session.type(which, text)).ok)
        await session.ownerSays('approved').then(() => session.type(which, text))
    }
    expect(await session.click(steps.at(-1)![1])).toMatchObject({ code: 'NEEDS_OWNER', class: 'unknown' })
    // Answered before the next round, because ownerSays takes the first question on the list.
    await session.ownerSays('declined')
  }
  // The count is never set back, so a message sent in an earlier case fails this one too.
  expect(heard).toBe(0)
})

it('asks no longer on a page without a socket', async () => {
  await session.open(`${origin}/notes`)
  expect(await session.click('Save')).toMatchObject({ ok: true, class: 'form_fill' })
})
