/** Sign-up, sign-in and what people do with their account. Each row reads its input and calls one operation. */
import { json } from '../http/answers.ts'
import type { ApiRequest, ApiRoute, CallerRequest } from '../http/api-request.ts'
import { bearerOf } from '../http/bearer.ts'
import { readJson } from '../http/bodies.ts'
import { type AccountSession, USER_ONLY } from '../http/callers.ts'
import { ANYBODY, type Handler, route } from '../http/routes.ts'
import { isPlainObject, type PlainObject, ValidationError } from '../validate/checks.ts'
import { assertKeyBundleRecord } from '../validate/vault-records.ts'
import type { AccountService } from './account-service.ts'
import { assertAccountDeletionOrigin, readAccountDeletionBody } from './deletion/deletion-request.ts'
import type { DevOutbox } from './mail/dev-outbox.ts'
import { deviceLabelFromUserAgent } from './sessions/device-label.ts'
import { normaliseEmail } from './sign-in/email-address.ts'

/**
 * What the handlers get besides the request itself. The last two fields serve one purpose each
 * here: webOrigin is compared by the readers of deletion bodies, and allowInsecureTestKdf is
 * passed on to the check of a new key bundle.
 */
export interface AccountServices {
  accounts: AccountService
  webOrigin: string
  allowInsecureTestKdf: boolean
}

// biome-ignore format: a table reads by its columns
export const accountRoutes: readonly ApiRoute<AccountServices>[] = [
  route('POST', '/api/auth/signup/start',     ANYBODY, forVisitor((accounts, body, { address }) => accounts.signupStart(body, address))),
  route('POST', '/api/auth/signup/register',  ANYBODY, forVisitor((accounts, body, { address }) => accounts.signupRegister(body, address))),
  route('POST', '/api/auth/signup/finish',    ANYBODY, forVisitor((accounts, body, { address, device }) => accounts.signupFinish(body, device, address))),
  route('POST', '/api/auth/login/start',      ANYBODY, forVisitor((accounts, body, { address }) => accounts.loginStart(body, address))),
  route('POST', '/api/auth/login/finish',     ANYBODY, forVisitor((accounts, body, { address, device }) => accounts.loginFinish(body, device, address))),
  route('POST', '/api/auth/login/two-step',   ANYBODY, forVisitor((accounts, body, { address, device }) => accounts.finishTwoFactor(body, address, device))),

  route('GET',  '/api/auth/session',          USER_ONLY, forPerson(noBody, (accounts, session) => accounts.describeSession(session))),
  route('GET',  '/api/auth/sessions',         USER_ONLY, forPerson(noBody, (accounts, session) => accounts.listSessions(session))),
  route('POST', '/api/auth/sessions/revoke',  USER_ONLY, forPerson(anyJson, (accounts, session, body) => accounts.revokeSession(session, body))),
  route('POST', '/api/auth/logout',           USER_ONLY, forPerson(noBody, (accounts, session) => accounts.logout(session))),
  route('POST', '/api/auth/logout-others',    USER_ONLY, forPerson(noBody, (accounts, session) => accounts.logoutOthers(session))),

  route('POST', '/api/auth/credentials/start',   USER_ONLY, forPerson(object, (accounts, session, body, { address }) => accounts.credentialsStart(session, body, address))),
  route('POST', '/api/auth/credentials/finish',  USER_ONLY, forPerson(object, finishCredentials)),

  route('GET',  '/api/auth/two-step/status',   USER_ONLY, forPerson(noBody, (accounts, session) => accounts.twoStepStatus(session))),
  route('POST', '/api/auth/two-step/setup',    USER_ONLY, forPerson(noBody, (accounts, session) => accounts.twoStepSetup(session))),
  route('POST', '/api/auth/two-step/confirm',  USER_ONLY, forPerson(object, (accounts, session, body, { address }) => accounts.twoStepConfirm(session, body, address))),
  route('POST', '/api/auth/two-step/disable',  USER_ONLY, forPerson(object, (accounts, session, body, { address }) => accounts.twoStepDisable(session, body, address))),

  route('POST', '/api/auth/account/delete/start',   USER_ONLY, forPerson(deletionBody('startLoginRequest'), (accounts, session, body, { address }) => accounts.accountDeleteStart(session, body, address))),
  route('POST', '/api/auth/account/delete/finish',  USER_ONLY, forPerson(deletionBody('loginId', 'finishLoginRequest'), (accounts, session, body) => accounts.accountDeleteFinish(session, body))),
]

/** Tells clients how to sign in: to an account, or with the development token. */
export const signInConfigRoutes: readonly ApiRoute<{ accounts: AccountService | null }>[] = [
  route('GET', '/api/auth/config', ANYBODY, readConfig),
]

/** The newest message to an address, where no mail provider is set. */
export const devOutboxRoutes: readonly ApiRoute<{ devOutbox: DevOutbox }>[] = [
  route('GET', '/api/dev/outbox', ANYBODY, readOutbox),
]

/**
 * Falls back to the development mode only where the server has no account service. Otherwise the
 * answer is the service's own: mode 'accounts' with the OPAQUE parameters that a client needs
 * before it can sign up or sign in.
 */
function readConfig({ accounts }: { accounts: AccountService | null }) {
  return json(200, accounts?.config() ?? { mode: 'dev-token' })
}

/**
 * The address is normalised before the lookup, so that the caller needn't spell it as the outbox
 * stores it. A request without the parameter is treated as one with an empty address.
 */
function readOutbox({ devOutbox, query }: ApiRequest & { devOutbox: DevOutbox }) {
  return json(200, { message: devOutbox.latest(normaliseEmail(query.get('email') ?? '')) })
}

/** What is known of somebody who hasn't signed in. */
interface Visitor {
  /** The network address by which attempts are counted. */
  address: string
  /** The label by which people recognise the new session in their list. */
  device: string
}

/**
 * Wraps an operation that needs no session. The body has to be a plain object, and the result is
 * awaited because some operations, such as signupStart, return a promise while others, such as
 * loginFinish, return their answer directly. Address and device are both strings, and the service
 * takes them in different orders (signupFinish wants the device first, finishTwoFactor the
 * address), so the type checker wouldn't notice a swap. That is why they travel by name up to the
 * row.
 */
function forVisitor(
  operation: (accounts: AccountService, body: PlainObject, visitor: Visitor) => unknown,
): Handler<ApiRequest & AccountServices> {
  return async (asked) => {
    const { accounts, address, request } = asked
    const device = deviceLabelFromUserAgent(request.headers['user-agent'])
    return json(200, await operation(accounts, await object(asked), { address, device }))
  }
}

type PersonRequest = CallerRequest & AccountServices

/**
 * Wraps an operation that needs a session. The body reader decides the type of the body, and the
 * operation gets exactly what the reader returned. The whole request comes last, for the rows that
 * also need the address or a setting.
 */
function forPerson<Body>(
  readBody: (asked: PersonRequest) => Promise<Body>,
  operation: (accounts: AccountService, session: AccountSession, body: Body, asked: PersonRequest) => unknown,
): Handler<PersonRequest> {
  return async (asked) => {
    const { accounts, request } = asked
    // A reader that throws ends the request here, so an unacceptable body never reaches the
    // operation.
    const body = await readBody(asked)
    // A body can take minutes to arrive, so the session is read again after it.
    const session = accounts.authenticate(bearerOf(request))
    // Nothing is awaited between reading the session and calling the operation, so no other
    // request can end the session in between. The result isn't awaited either: an operation passed
    // to forPerson has to return its answer itself, not a promise.
    return json(200, operation(accounts, session, body, asked))
  }
}

/**
 * Gives the service the check for the new key bundle as a callback. The service supplies the
 * account ID to check against, while the setting for test key derivation stays on this side, since
 * the service has no such option.
 */
function finishCredentials(
  accounts: AccountService,
  session: AccountSession,
  body: PlainObject,
  { allowInsecureTestKdf }: PersonRequest,
) {
  return accounts.credentialsFinish(session, body, (record, accountId) =>
    assertKeyBundleRecord(record, accountId, { allowInsecureTestKdf }),
  )
}

/**
 * Completes with undefined and leaves the request unread, so whatever a client sends along is
 * ignored.
 */
async function noBody() {}

/**
 * Passes on any JSON value unchecked by shape. This suits revokeSession, which takes its body as
 * unknown and has to check it itself.
 */
function anyJson({ request }: ApiRequest): Promise<unknown> {
  return readJson(request)
}

/**
 * Used directly by forVisitor and as a body reader by forPerson, so that operations can read
 * fields without first asking whether the body is an object.
 */
async function object({ request }: ApiRequest): Promise<PlainObject> {
  const body = await readJson(request)
  if (!isPlainObject(body)) throw new ValidationError('invalid request body')
  return body
}

/**
 * Makes a body reader for one deletion step from the names of the fields that the step takes:
 * startLoginRequest to begin, loginId and finishLoginRequest to finish.
 */
function deletionBody(...allowed: string[]) {
  return async ({ request, webOrigin }: PersonRequest): Promise<PlainObject> => {
    // Comes before the body is read, so a request refused for its origin costs no parsing.
    assertAccountDeletionOrigin(request, webOrigin)
    return readAccountDeletionBody(await readJson(request), allowed)
  }
}
