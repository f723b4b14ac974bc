import type {
  AuthConfig,
  Done,
  IssuedSession,
  SessionDescription,
  SignedInDevices,
  TwoStepChallenge,
  TwoStepRecoveryCodes,
  TwoStepSecret,
  TwoStepStatus,
} from '@orvane-tavra/web-core/records'
import { AgentCredentials } from '../agents/access/credentials/agent-credentials.ts'
import { joinOrBegin } from '../database/transaction.ts'
import type { AccountSession } from '../http/callers.ts'
import type { CiphertextStore } from '../store/ciphertext-store.ts'
import type { PlainObject } from '../validate/checks.ts'
import type { AccountContext } from './account-context.ts'
import { createAccountRecords } from './account-records.ts'
import { type AccountSteps, runSteps } from './account-steps.ts'
import { type AssertKeyBundle, createCredentialChange } from './credential-change.ts'
import { createAccountDeletion } from './deletion/account-deletion.ts'
import type { SignIntent } from './deletion/deletion-order.ts'
import { createDeletionProof, type DeletionTargets } from './deletion/deletion-proof.ts'
import { createHousekeeping, type HourlySweep } from './housekeeping.ts'
import { createKeyedDigest } from './keyed-digest.ts'
import { createKnownNetworks } from './known-networks.ts'
import { ACCOUNT_LIMITS, type AccountLimits, type RateLimit } from './limits.ts'
import type { Mailer } from './mail/mailer.ts'
import { createRateLimits } from './rate-limits.ts'
import { createServerSetupCheck } from './server-secrets.ts'
import { createSessionList } from './sessions/session-list.ts'
import { createSessions } from './sessions/sessions.ts'
import { createOpaqueServer, createServerSetup, OPAQUE_PARAMETERS, opaqueReady } from './sign-in/opaque-server.ts'
import { createProofs } from './sign-in/proofs.ts'
import { createSignIn } from './sign-in/sign-in.ts'
import { createSignUp } from './sign-in/sign-up.ts'
import { readTwoStepKey } from './two-step/authenticator-secrets.ts'
import { createTwoStep } from './two-step/two-step.ts'

export interface AccountServiceOptions {
  store: CiphertextStore
  /** The OPAQUE server setup: with another one, nobody who has an account can sign in. */
  serverSetup: string
  mailer: Mailer
  /** What the rooms of the server do when sessions end, when other access ends, and when an account is deleted. */
  steps: AccountSteps
  now?: () => number
  limits?: AccountLimits
  /** 32 bytes in base64 under which authenticator secrets are sealed. Without it, nobody can use a second step. */
  twoFactorKey?: string
  /** Lets people create credentials for their agents. */
  agentCredentialIssue?: boolean
}

/**
 * People's accounts: sign-up, sign-in, sessions, the second step, changes of credentials and deletion.
 *
 * Neither the password nor the Recovery Key ever reaches this service. Each method only calls the module where its
 * rule lives.
 */
export class AccountService {
  readonly store: CiphertextStore
  readonly db
  readonly mailer: Mailer
  readonly now: () => number
  readonly limits: AccountLimits
  readonly agentCredentials: AgentCredentials
  readonly #accounts
  readonly #rateLimits
  readonly #housekeeping
  readonly #sessions
  readonly #sessionList
  readonly #signUp
  readonly #signIn
  readonly #twoStep
  readonly #credentialChange
  readonly #steps
  readonly #deletion
  readonly #deletionProof

  /** Completes when the OPAQUE library can be used: whoever builds a service waits for it first. */
  static ready = opaqueReady
  static createServerSetup = createServerSetup

  constructor({
    store,
    serverSetup,
    mailer,
    steps,
    now = Date.now,
    limits = ACCOUNT_LIMITS,
    twoFactorKey,
    agentCredentialIssue = true,
  }: AccountServiceOptions) {
    if (!serverSetup) throw new Error('AccountService needs an OPAQUE server setup')
    const { db } = store
    const opaque = createOpaqueServer(serverSetup)
    const twoStepKey = readTwoStepKey(twoFactorKey)
    const digestOf = createKeyedDigest(serverSetup)

    this.store = store
    this.db = db
    this.mailer = mailer
    this.now = now
    this.limits = limits
    this.#steps = steps
    this.#rateLimits = createRateLimits(db, now)
    this.#housekeeping = createHousekeeping(db, now, this.#rateLimits)
    this.#sessions = createSessions(db, now, limits, steps)

    const accounts = createAccountRecords(db)
    this.#accounts = accounts
    const context: AccountContext = {
      db,
      now,
      limits,
      mailer,
      opaque,
      accounts,
      rateLimits: this.#rateLimits,
      digestOf,
      knownNetworks: createKnownNetworks(db, now, limits, digestOf),
      proofs: createProofs(db, now, limits, accounts),
      sessions: this.#sessions,
      steps,
      serverSetup: createServerSetupCheck(db, serverSetup, now()),
      sweep: this.#housekeeping.sweep,
    }
    this.#sessionList = createSessionList(context)
    this.#signUp = createSignUp(context)
    this.#twoStep = createTwoStep(context, twoStepKey)
    this.#signIn = createSignIn(context, this.#twoStep.isEnabled)
    this.#credentialChange = createCredentialChange(context, store)
    this.#deletion = createAccountDeletion(context)
    this.#deletionProof = createDeletionProof(context, store, this.#twoStep)
    this.agentCredentials = new AgentCredentials(db, { now, issueEnabled: agentCredentialIssue })
  }

  /** Stops the hourly sweep. To be called before the database is closed. */
  close() {
    this.#housekeeping.stop()
  }

  config(): AuthConfig {
    return { mode: 'accounts', opaque: OPAQUE_PARAMETERS }
  }

  // Sign-up and sign-in

  signupStart(body: PlainObject, clientAddress = 'unknown'): Promise<Done> {
    return this.#signUp.start(body, clientAddress)
  }

  signupRegister(body: PlainObject, clientAddress = 'unknown') {
    return this.#signUp.register(body, clientAddress)
  }

  signupFinish(body: PlainObject, deviceLabel?: string, clientAddress = 'unknown'): IssuedSession {
    return this.#signUp.finish(body, clientAddress, deviceLabel)
  }

  loginStart(body: PlainObject, clientAddress = 'unknown') {
    return this.#signIn.start(body, clientAddress)
  }

  loginFinish(body: PlainObject, deviceLabel?: string, clientAddress = 'unknown'): IssuedSession | TwoStepChallenge {
    return this.#signIn.finish(body, clientAddress, deviceLabel)
  }

  finishTwoFactor(body: PlainObject, clientAddress = 'unknown', deviceLabel?: string): IssuedSession {
    return this.#twoStep.finishSignIn(body, clientAddress, deviceLabel)
  }

  // Sessions

  /** Returns the live session behind a bearer token, or refuses. */
  authenticate(bearer: unknown): AccountSession {
    return this.#sessions.authenticate(bearer)
  }

  createDeviceSession(accountId: string, device: { method: unknown; label: unknown }) {
    return this.#sessions.issueForDevice(accountId, device)
  }

  establishSession(bearer: unknown, maxAgeMs: number) {
    return this.#sessions.establish(bearer, maxAgeMs)
  }

  describeSession(session: AccountSession): SessionDescription {
    return this.#sessionList.describe(session)
  }

  listSessions(session: AccountSession): SignedInDevices {
    return this.#sessionList.list(session)
  }

  revokeSession(session: AccountSession, body: unknown): Done {
    return this.#sessionList.revoke(session, body)
  }

  logout(session: Pick<AccountSession, 'accountId' | 'tokenHash'>): Done {
    return this.#sessions.end(session)
  }

  logoutOthers(session: AccountSession): Done {
    return this.#sessions.endOthers(session)
  }

  logoutAccount(session: Pick<AccountSession, 'accountId'>) {
    return this.#sessions.endAll(session)
  }

  // What protects the account

  twoStepStatus({ accountId }: AccountSession): TwoStepStatus {
    return { enabled: this.#twoStep.isEnabled(accountId) }
  }

  twoStepSetup(session: AccountSession): TwoStepSecret {
    return this.#twoStep.setUp(session)
  }

  twoStepConfirm(session: AccountSession, body: PlainObject, clientAddress = 'unknown'): TwoStepRecoveryCodes {
    return this.#twoStep.confirm(session, body, clientAddress)
  }

  twoStepDisable(session: AccountSession, body: PlainObject, clientAddress = 'unknown'): TwoStepStatus {
    return this.#twoStep.disable(session, body, clientAddress)
  }

  credentialsStart(session: AccountSession, body: PlainObject, clientAddress = 'unknown') {
    return this.#credentialChange.start(session, body, clientAddress)
  }

  credentialsFinish(session: AccountSession, body: PlainObject, assertKeyBundle: AssertKeyBundle) {
    return this.#credentialChange.finish(session, body, assertKeyBundle)
  }

  // Deletion

  accountDeleteStart(session: AccountSession, body: PlainObject, clientAddress = 'unknown') {
    return this.#deletion.start(session, body, clientAddress)
  }

  accountDeleteFinish(session: AccountSession, body: PlainObject): Done {
    return this.#deletion.finish(session, body)
  }

  /** Begins the proof for a deletion across applications. `targets` names the applications of each action. */
  deletionIntentStart(session: AccountSession, body: unknown, targets: DeletionTargets, clientAddress = 'unknown') {
    return this.#deletionProof.start(session, body, targets, clientAddress)
  }

  deletionIntentFinish(session: AccountSession, body: unknown, sign: SignIntent) {
    return this.#deletionProof.finish(session, body, sign)
  }

  /** Deletes the account in every room of the server. The caller has already checked the proofs that this needs. */
  deleteAccount(accountId: string) {
    joinOrBegin(this.db, () => runSteps(this.#steps.deletion, this.db, accountId, this.now()))
  }

  isDeleting(accountId: string) {
    return this.#steps.isBeingDeleted(this.db, accountId)
  }

  // For the other services of the server

  findSession(tokenHash: string) {
    return this.#sessions.find(tokenHash)
  }

  emailOf(accountId: string) {
    return this.#accounts.byId(accountId)?.email
  }

  /** Counts one attempt, or refuses it. */
  hit(bucket: string, limit: RateLimit) {
    this.#rateLimits.hit(bucket, limit)
  }

  /** Counts one attempt even beyond the limit, and returns how long the caller has to wait. */
  countAttempt(bucket: string, limit: RateLimit) {
    return this.#rateLimits.countAttempt(bucket, limit)
  }

  /** Takes back one attempt in each bucket, counted at this time. */
  takeBackOne(buckets: readonly string[], at: number) {
    this.#rateLimits.takeBackOne(buckets, at)
  }

  registerHourlySweep(sweep: HourlySweep) {
    this.#housekeeping.registerHourlySweep(sweep)
  }
}
