/** How somebody would read a key who never gets it: let a provider repeat guesses, and see how its answer is cut. */
import { connect } from 'node:net'
import { text } from 'node:stream/consumers'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ProviderFetch } from '../../requests/provider-fetch.ts'
import { KEY } from '../../test/a-lending-vault.ts'
import { keyForms } from '../secret-redactor.ts'

/** Two keys of the same length. In an address, the second is much longer. */
export const TWO_KEYS = [KEY, `sk-${'"/+%'.repeat(6)}`]

/** The beginnings of both keys in every form, each a word. */
export const GUESSES = TWO_KEYS.flatMap(keyForms)
  .flatMap((form) => Array.from(form, (_, length) => form.slice(0, length)))
  .join(' ')

/** Repeats the instructions that it gets, as OpenAI does, in pieces that each end with a word. */
export const repeatInstructions: ProviderFetch = async (_url, { body }) => {
  const { instructions } = JSON.parse(Buffer.from(body!).toString())
  const event = `data: ${JSON.stringify({ type: 'response.created', response: { instructions } })}\n\n`
  const pieces = event.split(/(?= )/).values()
  async function pull(stream: ReadableStreamDefaultController) {
    // What is written in one turn leaves as one chunk.
    await nextTurn()
    const { value, done } = pieces.next()
    if (done) stream.close()
    else stream.enqueue(Buffer.from(value))
  }
  const headers = { 'content-type': 'text/event-stream' }
  return new Response(new ReadableStream({ pull }, { highWaterMark: 0 }), { headers })
}

/** Sends the guesses, and returns the body of the answer as it comes over the line: before each chunk stands its length. */
export async function chunksOfGuesses(port: number, bearer: string): Promise<string> {
  const body = JSON.stringify({ model: 'gpt-5', max_output_tokens: 1000, input: 'Hello', instructions: GUESSES })
  const head = [
    'POST /openai/responses HTTP/1.1',
    `host: 127.0.0.1:${port}`,
    'connection: close',
    `authorization: Bearer ${bearer}`,
    'content-type: application/json',
    `content-length: ${Buffer.byteLength(body)}`,
  ]
  const socket = connect(port, '127.0.0.1')
  socket.write(`${head.join('\r\n')}\r\n\r\n${body}`)
  const answer = await text(socket)
  return answer.slice(answer.indexOf('\r\n\r\n'))
}
