/** Stands in for an AI provider, in a thread of its own: it answers after 5 ms, with 300 MB of events, or word by word. */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Readable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { parentPort } from 'node:worker_threads'

const EVENT = `data: ${JSON.stringify({ choices: [{ delta: { content: 'word '.repeat(20) } }] })}\n\n`
const MANY = Buffer.from(EVENT.repeat(400))

const ANSWER = '{"model":"gpt-5","usage":{"prompt_tokens":9,"completion_tokens":9}}'
/** No model says anything sooner. */
const ANSWER_MS = 5

function* events() {
  for (let sent = 0; sent < 300 * 2 ** 20; sent += MANY.length) yield MANY
}

/** Words as a quick model writes them, for two seconds. */
async function* words() {
  for (let sent = 0; sent < 200; sent++) {
    yield EVENT
    await wait(10)
  }
  yield `data: ${ANSWER}\n\ndata: [DONE]\n\n`
}

const server = createServer((request, response) => {
  request.resume().on('end', () => {
    const stream = request.url!.endsWith('/responses') ? events : request.url!.endsWith('/completions') && words
    response.writeHead(200, { 'content-type': stream ? 'text/event-stream' : 'application/json' })
    if (stream)
      Readable.from(stream())
        .on('error', () => {})
        .pipe(response)
    else setTimeout(() => response.end(ANSWER), ANSWER_MS)
  })
})
server.listen(0, '127.0.0.1', () => parentPort!.postMessage((server.address() as AddressInfo).port))
