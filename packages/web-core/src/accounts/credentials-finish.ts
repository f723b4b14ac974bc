/**
 * The last request of a credential change.
 *
 * It replaces the registration of the password or the Recovery Key together with the key bundle, so the client must
 * learn whether it was saved. When the same body arrives again under the same idempotency key, the server answers with
 * the result that it saved the first time. So the client makes the body once, and sends it again unchanged until it
 * knows the outcome. If the outcome stays unknown, the caller gets the body for a later retry. A new change would have
 * other registrations, and couldn't tell what became of this one.
 */
import { type ServerConnection, sendRequest } from '../api/index.ts'
import { isObject } from '../is-object.ts'
import type { KeyBundle, WriteResult } from '../records/index.ts'
import { AccountError, refusalOf } from './account-error.ts'

const CREDENTIALS_FINISH_RETRIES = 3

/** What a later retry needs. It holds no secret, only registrations and wrapped keys. */
export interface CredentialsRetry {
  idempotencyKey: string
  /** The request exactly as it was sent. */
  body: string
}

export interface CredentialsResult extends WriteResult<KeyBundle> {
  /** Set when the server had already saved an earlier attempt. */
  replayed?: true
}

interface FinishOptions {
  token: string
  retry: CredentialsRetry
  retryDelayMs: number
  /** True when an earlier attempt, before this call, may have been saved. */
  isOutcomeOpen: boolean
}

export async function sendCredentialsFinish(
  server: ServerConnection,
  options: FinishOptions,
): Promise<CredentialsResult> {
  const { token, retry, retryDelayMs } = options
  let { isOutcomeOpen } = options
  const sentKeyBundle = keyBundleText(retry)

  for (let attempt = 0; attempt <= CREDENTIALS_FINISH_RETRIES; attempt++) {
    if (attempt > 0) await pause(retryDelayMs * attempt)
    const path = '/api/auth/credentials/finish'
    const reply = await sendRequest(server, path, { body: retry.body, token }).catch(() => null)

    if (reply?.ok && isFinishResult(reply.answer, sentKeyBundle)) return reply.answer
    if (reply && !reply.ok && reply.status < 500) {
      // The server refused this attempt, but it may have saved an earlier one.
      throw isOutcomeOpen ? outcomeUnknown(retry, refusalOf(reply)) : refusalOf(reply)
    }
    isOutcomeOpen = true
  }
  throw outcomeUnknown(retry)
}

/** Returns the key bundle of a request as the JSON that the server's answer must repeat. */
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
