import type { IncomingMessage, OutgoingHttpHeaders, RequestListener, ServerResponse } from 'node:http'
import { type Answer, sendAnswer } from './answers.ts'
import { earlierAnswers } from './sent-ahead.ts'
import { giveMemoryBack } from './working-memory.ts'

/**
 * Returns a listener that answers each request once those before it on its connection are answered. `answerFailure`
 * answers what fails.
 */
export function createListener(
  answer: (request: IncomingMessage) => Promise<Answer>,
  answerFailure: (error: unknown, request: IncomingMessage) => Answer,
  corsHeaders: OutgoingHttpHeaders = {},
): RequestListener {
  async function respond(request: IncomingMessage, response: ServerResponse) {
    await earlierAnswers(request, response)
    const given = await answer(request).catch((error) => answerFailure(error, request))
    giveMemoryBack(request)
    await sendAnswer(request, response, given, corsHeaders)
  }

  return (request, response) => {
    // Part of an answer may already be sent, so no error answer can follow. The client sees a broken connection.
    respond(request, response).catch(() => response.destroy())
  }
}
