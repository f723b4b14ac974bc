import { once } from 'node:events'
import type { Server } from 'node:http'

export async function listen(server: Server, port: number, address: string): Promise<Server> {
  try {
    await once(server.listen(port, address), 'listening')
    return server
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    throw new Error(`Port ${port} is taken. Stop what uses it, or choose another one: PORT=${port + 10} npm start`)
  }
}

/** Ends a start that failed. The person reads the error's sentence, not its stack. */
export function endWithSentence(error: Error) {
  console.error(error.message)
  process.exit(1)
}
