import type { Mailer, Message } from './mailer.ts'

const MAX_MESSAGES = 100

export interface SentMessage extends Message {
  sentAt: string
}

/** Keeps mail in memory instead of sending it, so that people can sign up where no mail provider is set. */
export class DevOutbox implements Mailer {
  /** Newest last. */
  readonly messages: SentMessage[] = []
  /** Called with each message. The host of a person's own vault shows them in its terminal. */
  onMessage?: (message: Message) => void

  async send(message: Message): Promise<void> {
    this.messages.push({ ...message, sentAt: new Date().toISOString() })
    if (this.messages.length > MAX_MESSAGES) this.messages.shift()
    this.onMessage?.(message)
  }

  latest(to: string): SentMessage | null {
    return this.messages.findLast((message) => message.to === to) ?? null
  }
}
