/*
 * Leads one window from a page with a socket over a download to the next page, where `note`
 * reports requests and `see` the document that then stands there.
 */
import { expect, it } from 'vitest'
import { createPageSockets } from './page-sockets.ts'

it('knows which page has a socket', () => {
  const sockets = createPageSockets()
  const load = (url: string, resourceType: string) =>
    sockets.note({ url, resourceType, method: 'GET', navigation: resourceType === 'mainFrame', bodyDigest: null })
  load('https://shop.example/', 'mainFrame')
  load('wss://shop.example/live', 'webSocket')
  sockets.see('first')
  expect(sockets.isOpen()).toBe(true)

  // A download leaves the page where it is.
  load('https://shop.example/bill.pdf', 'mainFrame')
  // The same document answers, so the request replaced nothing and the socket still counts.
  sockets.see('first')
  expect(sockets.isOpen()).toBe(true)

  load('https://shop.example/notes', 'mainFrame')
  // A new document takes over only the sockets opened since its request, and there were none.
  sockets.see('second')
  expect(sockets.isOpen()).toBe(false)
})
