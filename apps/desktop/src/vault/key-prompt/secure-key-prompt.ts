/**
 * Asks the owner for an API key, or shows them one, in a protected dialog of the main process.
 *
 * One dialog is open at a time, and not for long. A lock closes it, and then nobody learns what was typed. Every refusal
 * has the same text.
 */
import { isWithin } from '../../lib/plain-records.ts'
import { refuseUnless } from '../refuse-unless.ts'

export type KeyPromptRequest =
  { operation: 'enter'; title: string; secret?: undefined } | { operation: 'reveal'; title: string; secret: string }

export interface KeyPromptAnswer {
  status: 'confirmed' | 'cancelled'
  /** What the owner has entered. */
  secret?: string
}

export interface NativeKeyDialog {
  /** Completes once the owner has confirmed or cancelled. */
  prompt(request: KeyPromptRequest): Promise<unknown>
  /** Closes the open dialog. */
  cancel(): unknown
}

const MAX_TIMEOUT_MS = 300_000
const MAX_KEY_LENGTH = 4096

export function createSecureKeyPrompt({
  nativeDialog,
  timeoutMs = 60_000,
}: {
  nativeDialog: NativeKeyDialog
  timeoutMs?: number
}) {
  const isDialog = typeof nativeDialog?.prompt === 'function' && typeof nativeDialog.cancel === 'function'
  if (!isDialog || !isWithin(timeoutMs, MAX_TIMEOUT_MS)) throw new TypeError('Trusted native dialog required')

  /** Has the function that ends the wait for the open dialog. */
  let active: { stop(): void } | null = null

  async function prompt(request: KeyPromptRequest, isSessionLive: () => boolean): Promise<KeyPromptAnswer> {
    try {
      return await ask(request, isSessionLive)
    } catch {
      throw new Error('Protected key prompt unavailable.')
    }
  }

  async function ask(request: KeyPromptRequest, isSessionLive: () => boolean): Promise<KeyPromptAnswer> {
    refuseUnless(!active && isRequest(request) && isSessionLive() === true)
    const { operation, secret } = request
    const stopped = Promise.withResolvers<never>()
    const own = { stop: () => stopped.reject(new Error('Cancelled')) }
    const assertLive = () => refuseUnless(active === own && isSessionLive() === true)

    active = own
    const timer = setTimeout(cancel, timeoutMs).unref()
    try {
      // Whoever has asked may cancel at once. Then no dialog appears.
      await Promise.race([stopped.promise, null])
      assertLive()
      // An item's own title could pass the dialog off as another one.
      const title = 'Orvane Tavra API key'
      const shown: KeyPromptRequest = operation === 'reveal' ? { operation, title, secret } : { operation, title }
      const answer = await Promise.race([stopped.promise, nativeDialog.prompt(shown)])
      assertLive()
      return readAnswer(operation, answer)
    } finally {
      clearTimeout(timer)
      if (active === own) active = null
    }
  }

  function cancel() {
    const open = active
    if (!open) return
    active = null
    open.stop()
    void closeDialog()
  }

  async function closeDialog() {
    try {
      await nativeDialog.cancel()
    } catch {
      // The prompt has ended all the same.
    }
  }

  return {
    prompt,
    cancel,
    get active() {
      return active !== null
    },
  }
}

function isRequest({ operation, title, secret }: KeyPromptRequest): boolean {
  if (typeof title !== 'string' || title.length > 200 || [...title].some(isControl)) return false
  if (operation === 'enter') return secret === undefined
  return operation === 'reveal' && typeof secret === 'string' && secret.length <= MAX_KEY_LENGTH
}

const isControl = (character: string) => character < ' ' || character === '\x7f'

function readAnswer(operation: KeyPromptRequest['operation'], answer: unknown): KeyPromptAnswer {
  const { status, secret } = Object(answer)
  if (status === 'cancelled') return { status }
  refuseUnless(status === 'confirmed')
  if (operation === 'reveal') return { status }
  const isKey = typeof secret === 'string' && secret !== '' && secret.length <= MAX_KEY_LENGTH
  refuseUnless(isKey && !secret.includes('\0'))
  return { status, secret }
}
