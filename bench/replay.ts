/**
 * The floor for whatever somebody waits for at the server: a bare server that gets the same requests. It reads them, does
 * only what no server can do without, and sends the same answers.
 */
import { once } from 'node:events'
import { Agent, createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import type { HttpTransport } from '@orvane-tavra/web-core/api'
import { aSigner } from '../apps/server/src/agents/evidence/receipts/test/sample-receipts.ts'
import { openDatabase } from '../apps/server/src/database/open-database.ts'
import { query } from '../apps/server/src/database/query.ts'
import { immediate } from '../apps/server/src/database/transaction.ts'
import { type Sent, send } from './send.ts'

/** What has to happen before the answers may go out. */
export interface Least {
  /** Writes that must have reached the disk. */
  transactions?: number
  signatures?: number
}

interface Exchange {
  request: Omit<Sent, 'agent' | 'port'>
  headers: IncomingHttpHeaders
  answer: string
}

/** `databasePath` is where the bare server keeps what it is sent. */
export async function startReplay(databasePath: string) {
  const agent = new Agent({ keepAlive: true })
  const signer = aSigner()
  const db = openDatabase(databasePath)
  db.exec('CREATE TABLE received (body TEXT NOT NULL) STRICT')
  const keep = query(db, 'INSERT INTO received VALUES (?)')
  let recorded: Exchange[] = []
  let expected: Exchange[] = []
  let left: Required<Least>

  const bare = createServer(async (request, response) => {
    const body = await text(request)
    if (body.startsWith('{')) JSON.parse(body)
    const { headers, answer } = expected.shift()!
    if (left.transactions-- > 0) immediate(db, () => keep.run(body))
    if (left.signatures-- > 0) signer.signBytes(Buffer.from(answer))
    response.writeHead(200, headers).end(answer)
  })
  await once(bare.listen(0, '127.0.0.1'), 'listening')
  const { port: barePort } = bare.address() as AddressInfo

  /** Sends a request as a client does, and remembers it with its answer. */
  const record: HttpTransport = async (url, { method, headers, body }) => {
    const { port, pathname, search } = new URL(url)
    const request = { method, path: pathname + search, headers, body }
    const response = await send({ agent, port: Number(port), ...request })
    const answer = await text(response)
    recorded.push({ request, headers: response.headers, answer })
    return { ok: true, status: response.statusCode!, json: async () => JSON.parse(answer) }
  }

  /** Returns what was sent since it was last called. */
  function takeRecorded(): readonly Exchange[] {
    const taken = recorded
    recorded = []
    return taken
  }

  /** Sends the same to the bare server, one request after another. */
  async function replay(exchanges: readonly Exchange[], { transactions = 0, signatures = 0 }: Least) {
    expected = [...exchanges]
    left = { transactions, signatures }
    for (const { request } of exchanges) JSON.parse(await text(await send({ agent, port: barePort, ...request })))
  }

  async function stop() {
    agent.destroy()
    await once(bare.close(), 'close')
    db.close()
  }

  return { record, takeRecorded, replay, stop }
}
