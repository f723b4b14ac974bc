/**
 * The server's half of OPAQUE (RFC 9807): proof of a password that never reaches the server.
 *
 * The library throws on whatever it can't read. An unreadable message of a client is an invalid request, and an
 * unreadable proof is a proof that failed.
 */
import { client, ready, server } from '@serenity-kit/opaque'
import { ValidationError } from '../../validate/checks.ts'

const OPAQUE_MESSAGE = /^[A-Za-z0-9_-]{16,4096}$/

/** What every client of an account has to use. */
export const OPAQUE_PARAMETERS = Object.freeze({ suite: 'ristretto255', keyStretching: 'memory-constrained' })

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

/** The identifier under which an account's password or Recovery Key is registered. */
export function credentialIdentifier(accountId: string, kind: 'password' | 'recovery'): string {
  return kind === 'recovery' ? `${accountId}#recovery` : accountId
}

export type OpaqueServer = ReturnType<typeof createOpaqueServer>

export function createOpaqueServer(serverSetup: string) {
  // A damaged setup fails here, at the start, rather than at every sign-in.
  assertServerSetup(serverSetup)
  const anyStartRequest = client.startLogin({ password: '' }).startLoginRequest

  function answerRegistration(userIdentifier: string, registrationRequest: string, field: string): string {
    return refuseUnreadable(field, () =>
      server.createRegistrationResponse({ serverSetup, userIdentifier, registrationRequest }),
    ).registrationResponse
  }

  /** Without a record the answer is a dummy that a client can't tell from a real one. */
  function startLogin(userIdentifier: string, registrationRecord: string | null, startLoginRequest: string) {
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
