/**
 * The last request of a credential change.
 *
 * It replaces the password's or the Recovery Key's registration and the key bundle together, so whoever sends it
 * must learn whether it was saved. The server answers a repeat of the same text under the same idempotency key
 * with the committed result. Therefore the text is made once, sent again unchanged while the outcome is open, and
 * handed to the caller when it stays open: a change that is started anew has other registrations and settles
 * nothing.
 */
import { isObject } from '../is-object.ts'
import type { KeyBundle, WriteResult } from '../records/index.ts'
import { AccountError } from './account-error.ts'
import { refusalOf, request, type Server } from './request.ts'

const CREDENTIALS_FINISH_RETRIES = 3

/** What settles an open outcome. It holds no secret text: registrations and wrapped keys only. */
export interface CredentialsRetry {
  idempotencyKey: string
  /** The request exactly as it was sent. */
  body: string
}

export interface CredentialsResult extends WriteResult<KeyBundle> {
  /** Set when an earlier attempt had been saved. */
  replayed?: true
}

interface FinishOptions {
  token: string
  retry: CredentialsRetry
  retryDelayMs: number
  /** True when an earlier attempt, before this call, may have been saved. */
  isOutcomeOpen: boolean
}

export async function sendCredentialsFinish(server: Server, options: FinishOptions): Promise<CredentialsResult> {
  const { token, retry, retryDelayMs } = options
  let { isOutcomeOpen } = options
  const sentKeyBundle = keyBundleText(retry)

  for (let attempt = 0; attempt <= CREDENTIALS_FINISH_RETRIES; attempt++) {
    if (attempt > 0) await pause(retryDelayMs * attempt)
    const path = '/api/auth/credentials/finish'
    const reply = await request(server, path, { body: retry.body, token }).catch(() => null)

    if (reply?.ok && isFinishResult(reply.answer, sentKeyBundle)) return reply.answer
    if (reply && !reply.ok && reply.status < 500) {
      // A refusal speaks for its own attempt only: an earlier one may have been saved all the same.
      throw isOutcomeOpen ? outcomeUnknown(retry, refusalOf(reply)) : refusalOf(reply)
    }
    isOutcomeOpen = true
  }
  throw outcomeUnknown(retry)
}

/** The key bundle of a kept request, as the server will give it back. */
function keyBundleText(retry: CredentialsRetry | null | undefined): string {
  if (typeof retry?.body === 'string' && typeof retry.idempotencyKey === 'string') {
    const keyBundle = keyBundleOf(retry.body)
    if (keyBundle) return JSON.stringify(keyBundle)
  }
  throw new AccountError('a credentials retry needs the original serialised request')
}

function keyBundleOf(body: string): unknown {
  try {
    return JSON.parse(body)?.keyBundle
  } catch {
    return undefined
  }
}

function isFinishResult(answer: unknown, sentKeyBundle: string): answer is CredentialsResult {
  if (!isObject(answer) || !isObject(answer.record)) return false
  return (
    Number.isSafeInteger(answer.syncSeq) &&
    (answer.syncSeq as number) > 0 &&
    JSON.stringify(answer.record) === sentKeyBundle
  )
}

function outcomeUnknown({ idempotencyKey, body }: CredentialsRetry, cause?: AccountError): AccountError {
  return new AccountError('the credential change may or may not have been saved; retry with the same request', {
    code: 'credentials_outcome_unknown',
    retry: { idempotencyKey, body },
    cause,
  })
}

function pause(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms))
}
