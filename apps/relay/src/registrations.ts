import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { Agent, request } from 'node:https'
import { json } from 'node:stream/consumers'
import type { VaultAddress } from './settings.ts'

/** What the vault server knows of a PC's token. */
export interface Registration {
  routeId: string
  expiresAtMs: number
}

export interface Registrations {
  /** Returns null when the vault server doesn't know the token, and throws when it gives no answer. */
  find(token: string): Promise<Registration | null>
  close(): void
}

/** A PC whose upgrade takes longer than some 10 s gives up. */
const ANSWER_MS = 5000

/**
 * Asks the vault server which route a PC's token is for. It answers only the holder of the relay's client certificate,
 * and gets the token's hash alone. Nothing is remembered, so a deleted route takes no new line.
 */
export function createRegistrations({ url, ca, cert, key }: VaultAddress, log = console.error): Registrations {
  // Few connections that stay open: strangers can make the relay ask, and each new one costs both servers a handshake.
  const agent = new Agent({ ca, cert, key, keepAlive: true, maxSockets: 16 })
  let trouble = ''

  async function find(token: string): Promise<Registration | null> {
    const body = JSON.stringify({ version: 1, tokenHash: createHash('sha256').update(token).digest('hex') })
    const signal = AbortSignal.timeout(ANSWER_MS)
    try {
      const registration = registrationIn(await post(body, signal))
      if (trouble) log('The vault server answers again.')
      trouble = ''
      return registration
    } catch (error) {
      const reason = signal.aborted ? 'it takes too long' : reasonOf(error)
      // Told once: strangers could fill the log otherwise.
      if (reason !== trouble) log(`The vault server can't be asked, so no PC gets in: ${reason}`)
      trouble = reason
      throw error
    }
  }

  async function post(body: string, signal: AbortSignal): Promise<unknown> {
    const headers = { 'content-type': 'application/json', 'content-length': Buffer.byteLength(body) }
    const question = request(new URL('/internal/relay/verify', url), { method: 'POST', agent, headers, signal })
    // Until the answer has come, whoever waits for it hears of a failure.
    question.on('error', () => {})
    question.end(body)
    try {
      const [answer] = await once(question, 'response')
      if (answer.statusCode === 200) return await json(answer)
      answer.resume()
      throw new Error(`it answers with status ${answer.statusCode}`)
    } catch (error) {
      // The vault server may have closed a kept connection at the moment of the question.
      if (question.reusedSocket && codeOf(error) === 'ECONNRESET') return post(body, signal)
      throw error
    }
  }

  return { find, close: () => agent.destroy() }
}

function registrationIn(answer: unknown): Registration | null {
  const { valid, routeId, expiresAt } = Object(answer)
  if (valid === false) return null
  const expiresAtMs = Date.parse(expiresAt)
  if (valid !== true || typeof routeId !== 'string' || Number.isNaN(expiresAtMs))
    throw new Error('it gives a strange answer')
  return { routeId, expiresAtMs }
}

function reasonOf(error: unknown): string {
  return codeOf(error) ?? (error as Error).message
}

function codeOf(error: unknown): string | undefined {
  const { code } = error as { code?: unknown }
  return typeof code === 'string' ? code : undefined
}
