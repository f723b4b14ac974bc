import { type HttpTransport, type RequestOptions, sendRequest } from '../api/index.ts'
import { DEV_API_ORIGIN } from '../egress.ts'
import { isObject } from '../is-object.ts'
import type {
  AuthConfig,
  Done,
  IssuedSession,
  KeyBundle,
  SessionDescription,
  TwoStepChallenge,
  TwoStepRecoveryCodes,
  TwoStepSecret,
  TwoStepStatus,
} from '../records/index.ts'
import { AccountError, refusalOf } from './account-error.ts'
import { canonicalRecoveryKey } from './canonical-recovery-key.ts'
import { type CredentialsResult, type CredentialsRetry, sendCredentialsFinish } from './credentials-finish.ts'
import { finishProof, opaqueReady, preloadOpaque, startRegistration } from './opaque-sign-in.ts'

interface AccountClientOptions {
  baseUrl?: string
  fetchImpl?: HttpTransport
  retryDelayMs?: number
  /** Carries out `finishProof` elsewhere, such as in another thread. */
  finishProof?: typeof finishProof
}

interface CredentialChange {
  password?: string
  recoveryKey?: string
  /** The new key bundle, which holds the User Key wrapped under the new password or Recovery Key. */
  keyBundle: KeyBundle
  /** The revision of the key bundle that the new one replaces. */
  ifRevision: number
  idempotencyKey?: string
}

interface Proof {
  /** The beginning that the paths of both requests share. */
  route: string
  /** Sent with the first request. */
  details?: object
  /** What the person reads when the secret is wrong. */
  refusal: string
  token?: string
}

interface ProofStart {
  loginId: string
  loginResponse: string
}

/**
 * Signs people up and in, and changes or deletes their accounts.
 *
 * The vault password and the Recovery Key go into the local OPAQUE computations and nowhere else. The client keeps no
 * session: each method that needs one takes its token.
 */
export class AccountClient {
  baseUrl: string
  fetch: HttpTransport
  /** The pause before the second attempt to save a credential change. Each later pause is longer by as much. */
  retryDelayMs: number
  readonly #finishProof: typeof finishProof

  constructor({
    baseUrl = DEV_API_ORIGIN,
    // `fetch` is looked up at each call, since a page may replace it.
    fetchImpl = (url, init) => globalThis.fetch(url, init),
    retryDelayMs = 500,
    finishProof: finish = finishProof,
  }: AccountClientOptions = {}) {
    this.baseUrl = baseUrl.replace(/\/$/, '')
    this.fetch = fetchImpl
    this.retryDelayMs = retryDelayMs
    this.#finishProof = finish
  }

  /** Also starts to load OPAQUE, which a sign-in needs next. */
  config(): Promise<AuthConfig> {
    preloadOpaque()
    return this.call('/api/auth/config')
  }

  /** Asks the server to mail a code. Its answer is the same whether or not the address has an account. */
  startSignup(email: string): Promise<Done> {
    return this.call('/api/auth/signup/start', { email })
  }

  async finishSignup({ email, code, password }: { email: string; code: string; password: string }) {
    const { registrationRequest, finish } = startRegistration(await opaqueReady(), password)
    const { signupId, registrationResponse } = await this.call<{ signupId: string; registrationResponse: string }>(
      '/api/auth/signup/register',
      { email, code, registrationRequest },
    )
    const registrationRecord = finish(registrationResponse)
    return this.call<IssuedSession>('/api/auth/signup/finish', { signupId, registrationRecord })
  }

  login({ email, password }: { email: string; password: string }) {
    return this.signIn(email, 'password', password)
  }

  async loginWithRecoveryKey({ email, recoveryKey }: { email: string; recoveryKey: string }) {
    return this.signIn(email, 'recovery', typedRecoveryKey(recoveryKey))
  }

  private signIn(email: string, kind: 'password' | 'recovery', secret: string) {
    return this.prove<IssuedSession | TwoStepChallenge>(secret, {
      route: '/api/auth/login',
      details: { email, kind },
      refusal: "That email and password don't match an account.",
    })
  }

  /** Completes a sign-in with the authenticator's code or one of the account's recovery codes. */
  finishTwoFactor(challengeToken: string, code: string): Promise<IssuedSession> {
    return this.call('/api/auth/login/two-step', { challengeToken, code })
  }

  twoStepStatus(token: string): Promise<TwoStepStatus> {
    return this.call('/api/auth/two-step/status', undefined, token)
  }

  twoStepSetup(token: string): Promise<TwoStepSecret> {
    return this.call('/api/auth/two-step/setup', {}, token)
  }

  /** Turns two-step sign-in on. The recovery codes are never shown again. */
  twoStepConfirm(token: string, code: string): Promise<TwoStepRecoveryCodes> {
    return this.call('/api/auth/two-step/confirm', { code }, token)
  }

  twoStepDisable(token: string, code: string): Promise<TwoStepStatus> {
    return this.call('/api/auth/two-step/disable', { code }, token)
  }

  /** Deletes the account and everything it holds, once the password is proven. */
  deleteAccount(token: string, password: string): Promise<Done> {
    return this.prove(password, {
      route: '/api/auth/account/delete',
      refusal: 'The vault password is incorrect.',
      token,
    })
  }

  /** The code that a development server last mailed to the address, or null. */
  async devCode(email: string): Promise<string | null> {
    try {
      const path = `/api/dev/outbox?email=${encodeURIComponent(email)}`
      const { message } = await this.call<{ message: { text: string } }>(path)
      return message.text.match(/\b\d{6}\b/)?.[0] ?? null
    } catch {
      return null
    }
  }

  session(token: string): Promise<SessionDescription> {
    return this.call('/api/auth/session', undefined, token)
  }

  /** Also reaches the server from a page that is being closed. */
  logout(token: string): Promise<Done> {
    return this.call('/api/auth/logout', {}, token, { keepalive: true })
  }

  logoutOthers(token: string): Promise<Done> {
    return this.call('/api/auth/logout-others', {}, token)
  }

  /**
   * Registers a new password, a new Recovery Key or both, and stores the key bundle with them. When it fails with the
   * code "credentials_outcome_unknown", the caller passes the error's `retry` to `retryCredentialsFinish`.
   */
  async changeCredentials(token: string, change: CredentialChange): Promise<CredentialsResult> {
    const { keyBundle, ifRevision, idempotencyKey = crypto.randomUUID() } = change
    if (!keyBundle || !Number.isSafeInteger(ifRevision) || ifRevision < 0) {
      throw new AccountError('keyBundle and ifRevision are required')
    }

    const opaque = await opaqueReady()
    const register = (secret?: string) => (secret ? startRegistration(opaque, secret) : undefined)
    const password = register(change.password)
    const recovery = register(change.recoveryKey && canonicalRecoveryKey(change.recoveryKey))
    if (!password && !recovery) throw new AccountError('nothing to change')

    const responses = await this.call<{ password: string; recovery: string }>(
      '/api/auth/credentials/start',
      { password: password?.registrationRequest, recovery: recovery?.registrationRequest },
      token,
    )
    const body = JSON.stringify({
      password: password?.finish(responses.password),
      recovery: recovery?.finish(responses.recovery),
      keyBundle,
      ifRevision,
      idempotencyKey,
    })
    return this.finishCredentials(token, { idempotencyKey, body }, false)
  }

  /** Finds out whether a credential change with an unknown outcome was saved, and saves it if it was not. */
  retryCredentialsFinish(token: string, retry: CredentialsRetry): Promise<CredentialsResult> {
    return this.finishCredentials(token, retry, true)
  }

  private finishCredentials(token: string, retry: CredentialsRetry, isOutcomeOpen: boolean) {
    return sendCredentialsFinish(this, { token, retry, retryDelayMs: this.retryDelayMs, isOutcomeOpen })
  }

  /** Proves `secret` to the server in two requests. When it is wrong, the first answer shows that, and this throws. */
  private async prove<Answer>(secret: string, { route, details, refusal, token }: Proof): Promise<Answer> {
    const { client } = await opaqueReady()
    const { clientLoginState, startLoginRequest } = client.startLogin({ password: secret })
    const start = { ...details, startLoginRequest }
    const { loginId, loginResponse } = await this.call<ProofStart>(`${route}/start`, start, token)
    const finishLoginRequest = await this.#finishProof({ clientLoginState, loginResponse, password: secret })
    if (!finishLoginRequest) throw new AccountError(refusal, { status: 401, code: 'unauthorised' })
    return this.call(`${route}/finish`, { loginId, finishLoginRequest }, token)
  }

  private async call<Answer>(path: string, body?: object, token?: string, options?: RequestOptions): Promise<Answer> {
    const reply = await sendRequest(this, path, { body: body && JSON.stringify(body), token, ...options })
    if (!reply.ok) throw refusalOf(reply)
    const { status, answer } = reply
    // A proxy's page: what the caller waits for, such as a session or recovery codes, isn't in it.
    if (!isObject(answer)) throw new AccountError("The server's answer could not be read.", { status })
    return answer as Answer
  }
}

function typedRecoveryKey(text: string): string {
  try {
    return canonicalRecoveryKey(text)
  } catch {
    throw new AccountError("That isn't a valid Recovery Key.", { status: 400, code: 'invalid_recovery_key' })
  }
}
