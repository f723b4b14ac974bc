import { randomBytes, randomInt } from 'node:crypto'
import { challengeOf } from '../../oauth/pkce.ts'
import { type HostedServer, REDIRECT } from './hosted-server.ts'

/** A client as strangers write one: it registers, asks for consent and gets tokens, with whatever a test changes. */
export async function aConnectingClient(server: HostedServer, clientName?: string, redirectUri = REDIRECT) {
  const about = { client_name: clientName, redirect_uris: [redirectUri] }
  // Each client has its own address, by which its requests are counted.
  const from = { 'x-forwarded-for': [198, 51, randomInt(256), randomInt(256)].join('.') }
  const registered = await server.send('POST', '/oauth/register', { as: null, headers: from, body: about })
  const clientId: string = registered.body.client_id
  const verifier = randomBytes(32).toString('base64url')
  const request = {
    response_type: 'code',
    client_id: clientId,
    redirect_uri: redirectUri,
    code_challenge_method: 'S256',
    code_challenge: challengeOf(verifier),
  }

  /** Returns the code that the owner's consent gives. */
  async function askForCode(change: Record<string, unknown> = {}): Promise<string> {
    const { status, body } = await server.decide({ ...request, ...change })
    if (status !== 200) throw new Error(`${body.error}: ${body.error_description ?? body.message}`)
    return new URL(body.redirectTo).searchParams.get('code')!
  }

  /** Sends a form to the token endpoint. A field that is undefined is left out. */
  async function requestTokens(form: Record<string, string | undefined>, headers?: Record<string, string>) {
    const fields = Object.entries({ client_id: clientId, ...form }).filter(([, value]) => value !== undefined)
    const body = new URLSearchParams(fields as [string, string][]).toString()
    return server.send('POST', '/oauth/token', { as: null, headers: { ...from, ...headers }, body })
  }

  function redeem(code: string, change: Record<string, string | undefined> = {}, headers?: Record<string, string>) {
    const form = { grant_type: 'authorization_code', code, redirect_uri: redirectUri, code_verifier: verifier }
    return requestTokens({ ...form, ...change }, headers)
  }

  function refresh(token: string, change: Record<string, string | undefined> = {}, headers?: Record<string, string>) {
    return requestTokens({ grant_type: 'refresh_token', refresh_token: token, ...change }, headers)
  }

  async function connect() {
    const { body } = await redeem(await askForCode())
    return body as { access_token: string; refresh_token: string }
  }

  return { clientId, request, askForCode, redeem, refresh, connect }
}

/** What the server says when it refuses, or the status of another answer. */
export function refusalOf({ status, body }: { status: number; body: Record<string, string> }): string {
  return body.error ? `${status} ${body.error}: ${body.error_description ?? body.message}` : String(status)
}
