/*
 * Checks with real sockets that `listen` claims the IPv6 loopback address along with the IPv4 one,
 * fails if somebody else holds it, and gives it back when the server closes.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import { networkInterfaces } from 'node:os'
import { tendConnections } from '@orvane-tavra/server'
import { expect, it } from 'vitest'
import { freePort } from '../../server/test/free-port.ts'
import { listen } from './listen.ts'

const hasIpv6 = Object.values(networkInterfaces()).some((own) => own?.some(({ address }) => address === '::1'))

it.runIf(hasIpv6)('leaves no address of localhost to another user of the computer', async () => {
  const port = await freePort()
  const server = createServer((_request, response) => response.end('the vault'))
  tendConnections(server)
  const squatter = createServer()

  await once(squatter.listen(port, '::1'), 'listening')
  await expect(listen(createServer(), port, '127.0.0.1')).rejects.toThrow(`Port ${port} is taken.`)
  await squatter[Symbol.asyncDispose]()

  await listen(server, port, '127.0.0.1')
  for (const host of ['127.0.0.1', '[::1]']) {
    expect(await (await fetch(`http://${host}:${port}`)).text()).toBe('the vault')
  }
  const [error] = await once(squatter.listen(port, '::1'), 'error')
  expect(error.code).toBe('EADDRINUSE')

  // Closing the server has to close its twin too, or ::1 would go on answering.
  await server[Symbol.asyncDispose]()
  await expect(fetch(`http://[::1]:${port}`)).rejects.toThrow()
})
