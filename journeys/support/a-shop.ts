/*
 * Runs a small HTTPS shop on localhost for the length of one test. A sign-in form posts to
 * `/session`, which sets a cookie and redirects to the orders. Other paths show the orders or the
 * form, depending on that cookie. The test reads the questions sent from the returned array.
 */
import { once } from 'node:events'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'
import { aCertificateAuthority } from '../../apps/server/test/certificates.ts'

const SIGN_IN = `<form method="post" action="/session"><input name="user"><input name="password" type="password">
  <button>Sign in</button></form>`
const ORDERS = `<h1>Your orders</h1><form method="post" action="/questions"><input name="question" aria-label="Question">
  <button>Send question</button></form>`

/** A shop that shows its orders to one customer, and takes questions about them. */
export async function aShop(login: { username: string; password: string }) {
  const authority = await aCertificateAuthority()
  const questions: (string | null)[] = []
  const server = createServer(await authority.issue({ type: 'dns', value: 'localhost' }), async (request, response) => {
    const sent = new URLSearchParams(await text(request))
    if (request.url === '/session') {
      const isRight = sent.get('user') === login.username && sent.get('password') === login.password
      // Status 303 makes the browser fetch `/orders` with GET after its POST. A wrong login sets
      // `in=false`, so the form appears again.
      return response.writeHead(303, { location: '/orders', 'set-cookie': `in=${isRight}` }).end()
    }
    // Compares the whole header, so a second cookie for this host would count as signed out.
    const isSignedIn = request.headers.cookie === 'in=true'
    if (request.url === '/questions' && isSignedIn) questions.push(sent.get('question'))
    response.setHeader('content-type', 'text/html').end(isSignedIn ? ORDERS : SIGN_IN)
  })
  await once(server.listen(0), 'listening')
  onTestFinished(() => {
    // Ends connections that browsers keep open, which could otherwise delay the close.
    server.closeAllConnections()
    server.close()
  })
  const host = `localhost:${(server.address() as AddressInfo).port}`
  return { host, orders: `https://${host}/orders`, questions }
}
