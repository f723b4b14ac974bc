/** Nobody can be sent mail at present, whoever it is for. Whoever asked for it has no part in that. */
export class MailOutage extends Error {
  override name = 'MailOutage'
}

export interface Message {
  to: string
  subject: string
  text: string
}

export interface Mailer {
  /** Completes when the message is handed over, and fails when it isn't: with a `MailOutage` where that fits. */
  send(message: Message): Promise<void>
}
