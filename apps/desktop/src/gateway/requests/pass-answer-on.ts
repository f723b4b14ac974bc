/** The provider's answer on its way to the app: without the key, and read for what it has cost. */
import { once } from 'node:events'
import type { ServerResponse } from 'node:http'
import { giveWay } from '../../lib/give-way.ts'
import { refuse } from '../gateway-error.ts'
import { createSecretRedactor } from '../guards/secret-redactor.ts'
import { createUsageMeter, type UsageFields } from '../guards/usage-meter.ts'
import { forbidRetry } from './answer-refusal.ts'
import type { Call } from './check-call.ts'

interface Road {
  key: string
  /** Aborted when the call has to end. */
  signal: AbortSignal
  /** Throws once the owner has ended the call. */
  assertGoing(): void
}

/** Returns what the provider has counted, or null when that can't be relied on. */
export async function passAnswerOn(
  answer: Response,
  { response, target, usage }: Pick<Call, 'response' | 'target' | 'usage'>,
  { key, signal, assertGoing }: Road,
): Promise<UsageFields | null> {
  if (answer.status < 200 || answer.status > 299) {
    if (isFinal(answer.status)) forbidRetry(response)
    // An app that doesn't know how long a busy provider needs asks again and again, and each time counts.
    const seconds = answer.headers.get('retry-after') ?? ''
    if (/^\d{1,4}$/.test(seconds)) response.setHeader('retry-after', seconds)
    // Nothing makes a refusal dearer than what is held for the call.
    usage.terms = {}
    // Errors of a provider may repeat what it was sent, so the app reads nothing else of them.
    refuse(502, 'provider_refused')
  }
  const type = answer.headers.get('content-type') ?? ''
  const isStream = type.startsWith('text/event-stream')
  if (!isStream && !type.startsWith('application/json')) refuse(502, 'unsupported_response')
  response.writeHead(answer.status, {
    'content-type': isStream ? 'text/event-stream' : 'application/json',
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
  })
  // The first words of a stream may take a while.
  if (isStream) response.flushHeaders()

  const redactor = createSecretRedactor(key)
  const meter = createUsageMeter(key, usage, isStream, target)
  try {
    for await (const chunk of answer.body ?? []) {
      assertGoing()
      meter.push(chunk)
      await write(response, redactor.push(chunk), signal)
      await giveWay()
    }
    assertGoing()
  } catch (error) {
    // Many apps leave with the last event and don't wait for the end. They have their answer.
    if (!response.destroyed || !meter.ended) throw error
  }
  meter.end()
  response.end(redactor.end())
  return meter.complete ? meter.fields : null
}

/** A provider refuses a wrong key or an unknown model each time, but may take the same call later when it was busy. */
function isFinal(status: number): boolean {
  return status < 500 && ![408, 409, 429].includes(status)
}

/** An app that reads slowly slows the provider down: nothing of the answer piles up here. */
async function write(response: ServerResponse, text: string, signal: AbortSignal) {
  if (text && !response.write(text)) await once(response, 'drain', { signal })
}
