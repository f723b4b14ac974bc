/**
 * The server's half of OPAQUE (RFC 9807): proof of a password that never reaches the server.
 *
 * The library throws on whatever it can't read. An unreadable message of a client is an invalid request, and an
 * unreadable proof is a proof that failed.
 */
import { client, ready, server } from '@serenity-kit/opaque'
import { randomToken } from '../../lib/tokens.ts'
import { ValidationError } from '../../validate/checks.ts'

const OPAQUE_MESSAGE = /^[A-Za-z0-9_-]{16,4096}$/

/** What every client of an account has to use. */
export const OPAQUE_PARAMETERS = Object.freeze({ suite: 'ristretto255', keyStretching: 'memory-constrained' })

/** A random password needs no protection from guesses. */
const NO_STRETCHING = { 'argon2id-custom': { iterations: 1, memory: 8, parallelism: 1 } }

/** Completes when the library can be used: to be awaited before anything else here is called. */
export function opaqueReady(): Promise<void> {
  return ready
}

/** Returns a new server secret. Every stored record depends on it: with another secret nobody can sign in. */
export function createServerSetup(): string {
  return server.createSetup()
}

export function assertOpaqueMessage(value: unknown, field: string): asserts value is string {
  if (typeof value !== 'string' || !OPAQUE_MESSAGE.test(value)) throw invalidMessage(field)
}

/**
 * The identifier of an address, with or without an account.
 *
 * The first 32 bytes of each answer depend only on the identifier and on the client's message. If an address got another
 * identifier with its account, whoever sends the same message again would see that somebody has signed up. Passwords are
 * registered under it, so it can never change.
 */
export function addressIdentifier(email: string): string {
  // With single signs, an address that ends with "#recovery" would have the identifier of another one's Recovery Key.
  return `unknown:${email.replaceAll('#', '##')}`
}

/** The identifier of one credential, made from the one that the address or the account has. */
export function credentialIdentifier(identifier: string, kind: 'password' | 'recovery'): string {
  return kind === 'recovery' ? `${identifier}#recovery` : identifier
}

export type OpaqueServer = ReturnType<typeof createOpaqueServer>

export function createOpaqueServer(serverSetup: string) {
  // A damaged setup fails here, at the start, rather than at every sign-in.
  assertServerSetup(serverSetup)
  const anyStartRequest = client.startLogin({ password: '' }).startLoginRequest
  const recordOfNobody = registerNobody(serverSetup)

  function answerRegistration(userIdentifier: string, registrationRequest: string, field: string): string {
    return refuseUnreadable(field, () =>
      server.createRegistrationResponse({ serverSetup, userIdentifier, registrationRequest }),
    ).registrationResponse
  }

  /** Without a record the answer is made from one that no password fits. A client can't tell it from a real one. */
  function startLogin(userIdentifier: string, record: string | null, startLoginRequest: string) {
    const registrationRecord = record ?? recordOfNobody
    return refuseUnreadable('startLoginRequest', () =>
      server.startLogin({ serverSetup, userIdentifier, registrationRecord, startLoginRequest }),
    )
  }

  /** Tries a record before it is stored: a damaged one would fail at every later sign-in. */
  function assertRecord(registrationRecord: string, field: string) {
    refuseUnreadable(field, () =>
      server.startLogin({ serverSetup, userIdentifier: '', registrationRecord, startLoginRequest: anyStartRequest }),
    )
  }

  function isProven(serverLoginState: string, finishLoginRequest: string): boolean {
    try {
      server.finishLogin({ serverLoginState, finishLoginRequest })
      return true
    } catch {
      return false
    }
  }

  return { answerRegistration, startLogin, assertRecord, isProven }
}

/**
 * Returns the record of a password that nobody knows. The library can also answer without a record, but then it takes
 * less time, which would show who has an account.
 */
function registerNobody(serverSetup: string): string {
  const password = randomToken()
  const { clientRegistrationState, registrationRequest } = client.startRegistration({ password })
  const { registrationResponse } = server.createRegistrationResponse({
    serverSetup,
    userIdentifier: 'nobody',
    registrationRequest,
  })
  const answer = { password, clientRegistrationState, registrationResponse, keyStretching: NO_STRETCHING }
  return client.finishRegistration(answer).registrationRecord
}

export function assertServerSetup(serverSetup: string) {
  try {
    server.getPublicKey(serverSetup)
  } catch (cause) {
    throw new Error('the OPAQUE server setup is damaged', { cause })
  }
}

function refuseUnreadable<T>(field: string, run: () => T): T {
  try {
    return run()
  } catch {
    throw invalidMessage(field)
  }
}

function invalidMessage(field: string): ValidationError {
  return new ValidationError(`${field} is not a valid OPAQUE message`)
}
