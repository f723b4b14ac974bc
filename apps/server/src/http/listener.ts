import type { IncomingMessage, OutgoingHttpHeaders, RequestListener, ServerResponse } from 'node:http'
import { type Answer, sendAnswer } from './answers.ts'
import { turnOf } from './sent-ahead.ts'

/** Returns a listener that lets each request wait for its turn and answers it. `answerFailure` answers what fails. */
export function createListener(
  answer: (request: IncomingMessage) => Promise<Answer>,
  answerFailure: (error: unknown, request: IncomingMessage) => Answer,
  corsHeaders: OutgoingHttpHeaders = {},
): RequestListener {
  async function respond(request: IncomingMessage, response: ServerResponse) {
    await turnOf(request, response)
    const given = await answer(request).catch((error) => answerFailure(error, request))
    await sendAnswer(request, response, given, corsHeaders)
  }

  return (request, response) => {
    // Part of an answer may already be sent, so no error answer can follow. The client sees a broken connection.
    respond(request, response).catch(() => response.destroy())
  }
}
