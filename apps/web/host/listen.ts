import { once } from 'node:events'
import type { Server } from 'node:http'
import { createServer } from 'node:net'
import { whenClosing } from '@orvane-tavra/server'

/**
 * Listens at a port of this computer.
 *
 * For "localhost", browsers try the IPv6 address first. If it were free, another user of the computer could listen there,
 * and the owner would type the vault password into their page. So the server takes that one too.
 */
export async function listen(server: Server, port: number, address: string): Promise<Server> {
  const twin = createServer({ allowHalfOpen: true, noDelay: true }, (socket) => server.emit('connection', socket))
  whenClosing(server, () => void twin.close())
  try {
    await once(twin.listen(port, '::1'), 'listening').catch(unlessThereIsNoIpv6)
    await once(server.listen(port, address), 'listening')
    return server
  } catch (error) {
    twin.close()
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    throw new Error(`Port ${port} is taken. Stop what uses it, or choose another one: PORT=${port + 10} npm start`)
  }
}

/** Then nobody else can listen there either. */
function unlessThereIsNoIpv6(error: NodeJS.ErrnoException) {
  if (!['EADDRNOTAVAIL', 'EAFNOSUPPORT'].includes(error.code ?? '')) throw error
}

/** Ends a start that failed. The person reads the error's sentence, not its stack. */
export function endWithSentence(error: Error) {
  console.error(error.message)
  process.exit(1)
}
