import { client } from '@serenity-kit/opaque'

type KeyStretching = NonNullable<Parameters<typeof client.finishLogin>[0]['keyStretching']>

/** Weak, so that tests need not wait for it. The server never learns how a client stretches its password. */
const WEAK: KeyStretching = { 'argon2id-custom': { iterations: 1, memory: 8, parallelism: 1 } }

/** The client's half of registering a password: its request, and the record made from the server's answer. */
export function registering(password: string, keyStretching = WEAK) {
  const { clientRegistrationState, registrationRequest } = client.startRegistration({ password })
  return {
    registrationRequest,
    recordFor(registrationResponse: string) {
      const answer = { password, clientRegistrationState, registrationResponse, keyStretching }
      return client.finishRegistration(answer).registrationRecord
    },
  }
}

/**
 * The client's half of proving a password. With a wrong password the library makes no finish request. A text of the
 * right form takes its place, like the one that a guessing client would send.
 */
export function proving(password: string, keyStretching = WEAK) {
  const { clientLoginState, startLoginRequest } = client.startLogin({ password })
  return {
    startLoginRequest,
    finishFor(loginResponse: string) {
      const proof = client.finishLogin({ password, clientLoginState, loginResponse, keyStretching })
      return proof?.finishLoginRequest ?? 'A'.repeat(86)
    },
  }
}
