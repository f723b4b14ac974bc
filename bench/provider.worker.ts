/** Stands in for an AI provider, in a thread of its own: it answers after 5 ms, or with 300 MB of events. */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Readable } from 'node:stream'
import { parentPort } from 'node:worker_threads'

const EVENT = `data: ${JSON.stringify({ choices: [{ delta: { content: 'word '.repeat(20) } }] })}\n\n`
const MANY = Buffer.from(EVENT.repeat(400))

const ANSWER = '{"model":"gpt-5","usage":{"prompt_tokens":9,"completion_tokens":9}}'
/** No model says anything sooner. */
const ANSWER_MS = 5

function* events() {
  for (let sent = 0; sent < 300 * 2 ** 20; sent += MANY.length) yield MANY
}

const server = createServer((request, response) => {
  request.resume().on('end', () => {
    const isLong = request.url!.endsWith('/responses')
    response.writeHead(200, { 'content-type': isLong ? 'text/event-stream' : 'application/json' })
    if (isLong) Readable.from(events()).pipe(response)
    else setTimeout(() => response.end(ANSWER), ANSWER_MS)
  })
})
server.listen(0, '127.0.0.1', () => parentPort!.postMessage((server.address() as AddressInfo).port))
