import type { IncomingMessage, OutgoingHttpHeaders, RequestListener, ServerResponse } from 'node:http'
import { type Answer, sendAnswer } from './answers.ts'
import type { AnswerFailure } from './failures.ts'
import { turnOf } from './sent-ahead.ts'

/** What a server does with each request: it waits for its turn, answers it, and answers what fails by its table. */
export function createListener(
  answer: (request: IncomingMessage) => Promise<Answer>,
  answerFailure: AnswerFailure,
  corsHeaders: OutgoingHttpHeaders = {},
): RequestListener {
  async function respond(request: IncomingMessage, response: ServerResponse) {
    await turnOf(request, response)
    await sendAnswer(request, response, await answer(request).catch(answerFailure), corsHeaders)
  }

  return (request, response) => {
    // Part of the answer may be on its way, so no other can follow: the client has to see that it broke off.
    respond(request, response).catch(() => response.destroy())
  }
}
