import { errorName } from '../../lib/error-name.ts'
import { type Mailer, MailOutage, type Message } from './mailer.ts'

/** Longer than the ten seconds after which a connection that can't be made fails by itself: then nothing was sent. */
const SEND_DEADLINE_MS = 15_000

interface ResendMailerOptions {
  apiKey: string
  from: string
  /** Where the provider's API answers. */
  apiUrl: string
  fetch?: typeof globalThis.fetch
}

/**
 * Hands mail to the provider's HTTP API. A failed send is not tried again. The operator finds it in the log, since whoever
 * waits for the mail learns only that something went wrong.
 */
export class ResendMailer implements Mailer {
  readonly #apiKey: string
  readonly #from: string
  readonly #endpoint: string
  readonly #fetch: typeof globalThis.fetch

  constructor({ apiKey, from, apiUrl, fetch = globalThis.fetch }: ResendMailerOptions) {
    if (!apiKey || !from) throw new Error('ResendMailer needs an API key and a from address')
    this.#apiKey = apiKey
    this.#from = from
    this.#endpoint = `${apiUrl.replace(/\/+$/, '')}/emails`
    this.#fetch = fetch
  }

  async send({ to, subject, text }: Message): Promise<void> {
    const response = await this.#fetch(this.#endpoint, {
      method: 'POST',
      headers: { authorization: `Bearer ${this.#apiKey}`, 'content-type': 'application/json' },
      body: JSON.stringify({ from: this.#from, to: [to], subject, text }),
      // Followed, a redirect could carry a code to another host.
      redirect: 'error',
      signal: AbortSignal.timeout(SEND_DEADLINE_MS),
    }).catch((error) => {
      console.error(`Mail couldn't be sent: the provider can't be reached (${errorName(error.cause ?? error)})`)
      // A provider that is only slow may have sent it.
      throw error.name === 'TimeoutError' ? error : new MailOutage(error.message, { cause: error })
    })
    await response.body?.cancel()
    if (response.ok) return
    console.error(`Mail couldn't be sent: the provider answered with status ${response.status}`)
    const failure = isOutage(response.status) ? MailOutage : Error
    throw new failure(`mail provider returned HTTP ${response.status}`)
  }
}

/**
 * Whether the provider sends nobody's mail: the key, the bill, the sender or the API's address is wrong (401 to 405), or the
 * provider itself has failed. With any other status a stranger may have caused it, by the address or by too many mails.
 */
function isOutage(status: number): boolean {
  return (status >= 401 && status <= 405) || status >= 500
}
