/** Sign-up, sign-in and what people do with their account. Each route reads its input and calls one operation. */
import { type Answer, json } from '../http/answers.ts'
import { bearerOf } from '../http/authenticate.ts'
import { readJson } from '../http/bodies.ts'
import type { Handler, RequestContext, RouteContext } from '../http/context.ts'
import { clientIp } from '../http/proxy.ts'
import type { AuthConfig } from '../settings/auth.ts'
import { NotFoundError } from '../store/errors.ts'
import { isPlainObject, type PlainObject, ValidationError } from '../validate/checks.ts'
import { assertKeyBundleRecord } from '../validate/vault-records.ts'
import type { AccountService } from './account-service.ts'
import { assertAccountDeletionOrigin, readAccountDeletionBody } from './deletion/deletion-request.ts'
import { deviceLabelFromUserAgent } from './sessions/device-label.ts'
import type { AccountSession } from './sessions/sessions.ts'
import { normaliseEmail } from './sign-in/email-address.ts'

/** Sign-up and sign-in are there only where people have accounts. */
export const hasAccounts = (auth: AuthConfig) => auth.mode === 'accounts'
export const hasDevOutbox = (auth: AuthConfig) => auth.mode === 'accounts' && Boolean(auth.devOutbox)

/**
 * Answers whatever the mode is, whereas the other routes here answer "not found" where there are
 * no accounts.
 */
export const readConfig: Handler<RequestContext> = ({ auth }) =>
  json(200, auth.mode === 'accounts' ? auth.accounts.config() : { mode: auth.mode })

// Before anybody is signed in

export const startSignup = publicRoute((accounts, body, { address }) => accounts.signupStart(body, address))
export const registerSignup = publicRoute((accounts, body) => accounts.signupRegister(body))
export const finishSignup = publicRoute((accounts, body, { device }) => accounts.signupFinish(body, device))
export const startLogin = publicRoute((accounts, body, { address }) => accounts.loginStart(body, address))
export const finishLogin = publicRoute((accounts, body, { device }) => accounts.loginFinish(body, device))
export const finishTwoStep = publicRoute((accounts, body, { address, device }) =>
  accounts.finishTwoFactor(body, address, device),
)

/** The newest message to an address, where no mail provider is set. */
export const readOutbox: Handler<RequestContext> = ({ auth, query }) => {
  if (auth.mode !== 'accounts' || !auth.devOutbox) throw new NotFoundError()
  // The outbox compares addresses exactly, so the one asked for is normalised first. If nothing
  // was sent to it, the answer is still a 200, with null as the message.
  return json(200, { message: auth.devOutbox.latest(normaliseEmail(query.get('email') ?? '')) })
}

// For somebody who is signed in

export const readSession = sessionRoute(noBody, (accounts, session) => accounts.describeSession(session))
export const listSessions = sessionRoute(noBody, (accounts, session) => accounts.listSessions(session))
export const revokeSession = sessionRoute(anyJson, (accounts, session, body) => accounts.revokeSession(session, body))
export const logout = sessionRoute(noBody, (accounts, session) => accounts.logout(session))
export const logoutOthers = sessionRoute(noBody, (accounts, session) => accounts.logoutOthers(session))

export const startCredentials = sessionRoute(object, (accounts, session, body) =>
  accounts.credentialsStart(session, body),
)
/**
 * The check of the key bundle is handed in as a function, because it depends on a setting that is
 * in the request's context. The service supplies the record and the account's id when it calls it.
 */
export const finishCredentials = sessionRoute(object, (accounts, session, body, { allowInsecureTestKdf }) =>
  accounts.credentialsFinish(session, body, (record, accountId) =>
    assertKeyBundleRecord(record, accountId, { allowInsecureTestKdf }),
  ),
)

export const readTwoStep = sessionRoute(noBody, (accounts, session) => accounts.twoStepStatus(session))
export const setUpTwoStep = sessionRoute(noBody, (accounts, session) => accounts.twoStepSetup(session))
/**
 * Session routes get no `Visitor`, so a route whose operation needs the client's address works it
 * out from the context.
 */
export const confirmTwoStep = sessionRoute(object, (accounts, session, body, { request, auth }) =>
  accounts.twoStepConfirm(session, body, clientIp(request, auth)),
)
export const disableTwoStep = sessionRoute(object, (accounts, session, body, { request, auth }) =>
  accounts.twoStepDisable(session, body, clientIp(request, auth)),
)

/**
 * Each of the two steps allows only its own fields. A `loginId` sent to this first step is
 * refused, although the second one requires it to be allowed.
 */
export const startAccountDeletion = sessionRoute(
  deletionBody('startLoginRequest'),
  (accounts, session, body, { request, auth }) => accounts.accountDeleteStart(session, body, clientIp(request, auth)),
)
export const finishAccountDeletion = sessionRoute(
  deletionBody('loginId', 'finishLoginRequest'),
  (accounts, session, body) => accounts.accountDeleteFinish(session, body),
)

/** What is known of somebody who hasn't signed in. */
interface Visitor {
  /** By which attempts are counted. */
  address: string
  /** By which people recognise the new session. */
  device: string
}

/**
 * Makes a route that needs no session. The operation may return a value or a promise: its result
 * is awaited and becomes the body of a 200. Whatever it throws passes through to the caller of the
 * handler.
 */
function publicRoute(
  operation: (accounts: AccountService, body: PlainObject, visitor: Visitor) => unknown,
): Handler<RequestContext> {
  return async (context): Promise<Answer> => {
    const { request, auth } = context
    // Comes first, so that a server without accounts refuses without waiting for a body. It also
    // narrows the type of `auth`, which `auth.accounts` below relies on.
    if (auth.mode !== 'accounts') throw new NotFoundError()
    const visitor = {
      address: clientIp(request, auth),
      device: deviceLabelFromUserAgent(request.headers['user-agent']),
    }
    return json(200, await operation(auth.accounts, await object(context), visitor))
  }
}

/**
 * Makes a route for somebody who is signed in. `readBody` decides what body is acceptable, and its
 * result type is what the operation receives. The operation's result goes into the answer without
 * an await, so an operation has to return its value directly.
 */
function sessionRoute<Body>(
  readBody: (context: RequestContext) => Promise<Body>,
  operation: (accounts: AccountService, session: AccountSession, body: Body, context: RouteContext) => unknown,
): Handler<RouteContext> {
  return async (context): Promise<Answer> => {
    const { request, auth } = context
    if (auth.mode !== 'accounts') throw new NotFoundError()
    // Since this precedes authentication, a bad body or a foreign origin is reported even if the
    // session is invalid too.
    const body = await readBody(context)
    // A body can take minutes to arrive. What counts is the session as it is after that.
    const session = auth.accounts.authenticate(bearerOf(request))
    return json(200, operation(auth.accounts, session, body, context))
  }
}

/**
 * Leaves the request's body unread, and the operation gets undefined.
 */
async function noBody() {}

/**
 * Passes on any JSON value, even one that is no object, so the operation has to check its shape.
 */
function anyJson({ request }: RequestContext): Promise<unknown> {
  return readJson(request)
}

/**
 * Guarantees a plain object and nothing about its fields, which remain for the operation to check.
 */
async function object({ request }: RequestContext): Promise<PlainObject> {
  const body = await readJson(request)
  if (!isPlainObject(body)) throw new ValidationError('invalid request body')
  return body
}

/**
 * Makes the body reader for one step of a deletion. The origin is checked before the body is read,
 * so a request from a foreign page is refused without waiting for the rest of it. Fields outside
 * `allowed` are refused after that.
 */
function deletionBody(...allowed: string[]) {
  return async ({ request, webOrigin }: RequestContext): Promise<PlainObject> => {
    assertAccountDeletionOrigin(request, webOrigin)
    return readAccountDeletionBody(await readJson(request), allowed)
  }
}
