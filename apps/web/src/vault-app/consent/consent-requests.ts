import { ApiRequestError, type RequestOptions, sendRequest } from '@orvane-tavra/web-core'
import { inTime } from '../../lib/in-time.ts'
import type { AskingClient, ConsentAnswer, ConsentCalls } from '../../screens/consent/consent-calls.ts'
import { askToSignInAfresh } from '../account/sign-in-afresh.ts'
import { sessionToken } from '../account/with-account-client.ts'
import { agentCalls } from '../agents/agent-calls.ts'
import type { App } from '../app.ts'
import { answered, codeOf, ServerUnreachable } from '../connection.ts'
import { stepsOf } from '../steps.ts'

/** The authorisation server describes its refusals as OAuth does, and the rest of the server in `message`. */
interface Refusal {
  error?: string
  message?: string
  error_description?: string
}

/** The requests of the page that asks whether an AI client may connect, for the vault as it is open now. */
export function consentCalls(app: App): ConsentCalls {
  const step = stepsOf(app)
  const asOwner = <T>(work: Promise<T>) => answered(step(work.catch((error) => signOutIfRefused(app, error))))

  return {
    ...agentCalls(app),
    describeClient({ client_id = '', redirect_uri = '' }) {
      const query = new URLSearchParams({ client_id, redirect_uri })
      return answered(step(send<AskingClient>(app, `/oauth/consent-info?${query}`)))
    },
    async approve(request, agentId) {
      // The server refuses an older sign-in.
      await asOwner(askToSignInAfresh(app, step))
      return asOwner(sendDecision(app, { ...request, decision: 'approve', agent_id: agentId }))
    },
    deny: (request) => asOwner(sendDecision(app, { ...request, decision: 'deny' })),
  }
}

async function sendDecision(app: App, decision: object): Promise<ConsentAnswer> {
  return send(app, '/oauth/authorize', { token: sessionToken(app), body: JSON.stringify(decision) })
}

/**
 * Doesn't go through `api.request`: that takes every 401 for the end of the session, and the server also answers so when
 * it doesn't know the client.
 */
async function send<Answer>({ api }: App, path: string, options?: RequestOptions): Promise<Answer> {
  const reply = await inTime(sendRequest(api, path, options))
  const answer = reply.answer as (Answer & Refusal) | null
  // Some other page, for example that of a network that wants a sign-in of its own.
  if (!answer) throw new ServerUnreachable(null)
  if (reply.ok) return answer
  throw new ApiRequestError(reply.status, { ...answer, message: answer.message || answer.error_description })
}

/** After the new sign-in, the address still holds the client's request. */
function signOutIfRefused({ api }: App, error: unknown): never {
  const { status }: { status?: number } = Object(error)
  if (status === 401 && codeOf(error) !== 'unauthorized_client') api.onUnauthorised?.()
  throw error
}
