export interface Message {
  to: string
  subject: string
  text: string
}

export interface Mailer {
  /** Completes when the message is handed over, and fails when it isn't. */
  send(message: Message): Promise<void>
}
