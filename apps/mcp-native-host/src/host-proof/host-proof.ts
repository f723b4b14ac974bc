/**
 * How the native host shows our programs that it is the one, before they give out an agent's token.
 *
 * While the browser isn't running, every user of this computer can open the host's port and wait for tokens. So a program
 * first sends a challenge, and only who knows the token can answer it. The answer holds for one address alone: whoever
 * passes the challenge on to a host at another port gets an answer that is worth nothing at theirs.
 */
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import type { NativeHostClient, NativeHostConfig } from '../config/native-host-config.ts'

const LABEL = 'orvane-tavra/host-proof/1'

const CHALLENGE_HEADER = 'orvane-tavra-host-challenge'
const PROOF_HEADER = 'orvane-tavra-host-proof'

/** The id of the agent, and 32 random bytes in base64url. */
const CHALLENGE = /^([a-z0-9-]+) ([\w-]{43})$/

/** Windows takes two seconds to say that nothing listens. */
const ANSWER_TIMEOUT_MS = 4000

export const NOT_RUNNING_HINT =
  'nothing is listening. Open your browser, unlock Orvane Tavra and turn on AI access in its popup: the browser starts the helper'

const OTHERWISE =
  'Otherwise end that program, or run the setup (install-host) again with another --port and give your AI apps the new address'

const SILENT_HINT = `a program listens and doesn't answer in time. If this computer is very busy, try again in a moment. ${OTHERWISE}`

const IMPOSTOR_HINT = `If you have just run the setup, reload the Orvane Tavra extension in your browser. ${OTHERWISE}`

/** Nobody answers at the address, or somebody who doesn't know the token. The message is fit to show. */
export class HostNotProvedError extends Error {}

/** Answers a request that holds a challenge for one of the agents, and returns null for any other. */
export function answerChallenge({ headers, url }: Request, clients: NativeHostConfig['clients']): Response | null {
  const [, clientId = '', nonce = ''] = CHALLENGE.exec(headers.get(CHALLENGE_HEADER) ?? '') ?? []
  if (!Object.hasOwn(clients, clientId)) return null
  const proof = proofOf(clients[clientId]!.token, url, nonce).toString('base64url')
  return new Response(null, { status: 204, headers: { [PROOF_HEADER]: proof } })
}

/** Completes once whoever listens at the address has proved that they know the agent's token, and fails if they don't. */
export async function assertHostKnowsToken(
  url: string,
  { clientId, token }: Pick<NativeHostClient, 'clientId' | 'token'>,
): Promise<void> {
  const nonce = randomBytes(32).toString('base64url')
  const proof = await proofFrom(url, `${clientId} ${nonce}`)
  const expected = proofOf(token, url, nonce)
  if (proof.length !== expected.length || !timingSafeEqual(proof, expected)) {
    const problem = `another program answers at ${url}, and it doesn't know this agent's key`
    throw new HostNotProvedError(`${problem}. ${IMPOSTOR_HINT}`)
  }
}

/** Returns an empty proof if the program that listens gives none, and fails if none answers. */
async function proofFrom(url: string, challenge: string): Promise<Buffer> {
  try {
    const { headers, body } = await fetch(new URL('/mcp', url), {
      headers: { [CHALLENGE_HEADER]: challenge },
      redirect: 'error',
      signal: AbortSignal.timeout(ANSWER_TIMEOUT_MS),
    })
    // An answer without an end would keep this process alive.
    await body?.cancel()
    return Buffer.from(headers.get(PROOF_HEADER) ?? '', 'base64url')
  } catch (error) {
    const { name, cause } = error as { name?: unknown; cause?: { code?: unknown } }
    if (name === 'TimeoutError') throw new HostNotProvedError(`${url}: ${SILENT_HINT}`)
    if (cause?.code === 'ECONNREFUSED') throw new HostNotProvedError(`${url}: ${NOT_RUNNING_HINT}`)
    return Buffer.alloc(0)
  }
}

/** Only host and port of the address count: its path and query may be written in many ways. */
function proofOf(token: string, url: string, nonce: string): Buffer {
  return createHmac('sha256', token)
    .update(`${LABEL}\n${new URL(url).origin}\n${nonce}`)
    .digest()
}
