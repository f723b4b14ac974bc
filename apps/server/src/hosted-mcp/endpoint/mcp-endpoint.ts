/**
 * The hosted MCP endpoint: between the server's pipeline and the tools.
 *
 * Who is calling is proven before the body is read, and once per request, since a proof of the client's key counts only
 * once. Checking a proof takes as long as all else that a short request needs, so the request waits for its turn before
 * that. The handler of the tools looks up what was found here.
 */
import type { IncomingMessage } from 'node:http'
import type { ToolService, WaitingUse } from '@orvane-tavra/tavra-mcp/tools'
import { createAuthenticatedOrvaneTavraMcpHandler } from '@orvane-tavra/tavra-mcp/transports'
import { type Answer, json } from '../../http/answers.ts'
import { readJsonText } from '../../http/bodies.ts'
import { type AgentPrincipal, assertStillCalls, noteCaller } from '../../http/callers.ts'
import type { Received } from '../../http/routes.ts'
import { keepTurn, takeTurn } from '../../http/turns.ts'
import { AccessDeniedError } from '../../lib/refusals.ts'
import type { Dpop } from '../../oauth/dpop/dpop.ts'
import type { ConnectedClient } from '../authorisation/authorisation-server.ts'
import { createChallenges } from './challenges.ts'
import { createCallerVerifier, type HostedCaller } from './verify-caller.ts'

/** What the tools leave for the endpoint when a use has to wait for the owner's approval. */
interface StepUp {
  pending: Pick<WaitingUse, 'operationHandle' | 'approval'> | null
}

/** What the tools get of the request that they answer. */
export interface HostedCall {
  request: IncomingMessage
  stepUp: StepUp
}

interface EndpointParts {
  publicOrigin: string
  /** Where the web vault is served. Of all pages, only its own and those of the public origin may call. */
  webOrigin: string
  resourceUrl: string
  /** Returns who connects with an access token, or null when it doesn't work. */
  lookUpAccess: (token: string) => ConnectedClient | null
  dpop: Dpop
  /** Notes that a connection was used, for its owner to see. */
  noteUse: (credentialId: string) => void
  /** Makes the tools of one request. */
  toolsFor: (principal: AgentPrincipal, call: HostedCall) => ToolService
  /**
   * Clients of this version of the protocol and later ones are asked to authorise a use that waits for the owner. Null
   * asks none: each client gets the tool's own answer.
   */
  stepUpProtocolVersion: string | null
}

export function createMcpEndpoint(parts: EndpointParts) {
  const { publicOrigin, webOrigin, resourceUrl, lookUpAccess, dpop, noteUse, toolsFor, stepUpProtocolVersion } = parts
  const challenges = createChallenges(publicOrigin)
  const callers = createCallerVerifier({ lookUpAccess, dpop, challenges, resourceUrl })
  const verified = new WeakMap<Request, HostedCaller & HostedCall>()
  const handler = createAuthenticatedOrvaneTavraMcpHandler({
    authenticate: (asked) => verified.get(asked),
    serviceForAuth: (caller) => toolsFor(caller.principal, caller),
    async beforeNextMessage({ request }) {
      await keepTurn(request)
      assertStillCalls(request)
    },
  })

  async function answer({ request }: Received): Promise<Answer> {
    const { method = '', headers } = request
    // Programs send no origin.
    if (![undefined, publicOrigin, webOrigin].includes(headers.origin)) throw new AccessDeniedError()
    const caller = callers.identify(request)
    await takeTurn(request, caller.principal)
    callers.assertProof(request, caller)
    noteCaller(request, caller.principal, () => callers.assertConnected(caller))
    noteUse(caller.principal.credentialId)
    const isPost = method === 'POST'
    const body = isPost ? await readJsonText(request) : undefined
    // The turn can take a while to come, and the body minutes to arrive.
    assertStillCalls(request)

    const about = { headers: plainHeaders(headers), body, signal: request.signal }
    // The tools refuse every other method alike, and a `Request` can't have each of them: TRACE would fail here.
    const asked = new Request(resourceUrl, { method: isPost ? method : 'GET', ...about })
    const stepUp: StepUp = { pending: null }
    verified.set(asked, { ...caller, request, stepUp })
    const answered = await handler.fetch(asked)
    if (stepUp.pending && stepsUp(headers['mcp-protocol-version'])) return stepUpAnswer(caller, stepUp.pending)
    const answerHeaders = Object.fromEntries(answered.headers)
    // None of the tools sends news, so every answer is whole by now.
    return { status: answered.status, headers: answerHeaders, cors: true, body: await answered.text() }
  }

  /** Versions are dates, so the later one is the greater text. */
  function stepsUp(version: string | string[] = ''): boolean {
    return stepUpProtocolVersion !== null && version >= stepUpProtocolVersion
  }

  function stepUpAnswer({ cnf }: HostedCaller, { operationHandle, approval }: NonNullable<StepUp['pending']>): Answer {
    const refusal = {
      error: 'insufficient_scope',
      error_description: 'This use needs your approval in Orvane Tavra',
      scope: `mcp approval:${approval.id}`,
    }
    const challenge = challenges.challenge(cnf ? 'DPoP' : 'Bearer', refusal)
    return json(403, { ...refusal, operationHandle, approval }, { 'www-authenticate': challenge })
  }

  return { answer }
}

function plainHeaders(headers: NodeJS.Dict<string | string[]>): [string, string][] {
  return Object.entries(headers).map(([name, value]) => [name, String(value)])
}
