/**
 * The client's side of OPAQUE, which proves a password to the server without sending it.
 *
 * The library is large and brings its own WebAssembly, so it is loaded when it is first needed.
 */
import { OPAQUE_KEY_STRETCHING } from '../opaque-settings.ts'

type Opaque = typeof import('@serenity-kit/opaque')

let loading: Promise<Opaque> | undefined

async function load(): Promise<Opaque> {
  try {
    const opaque = await import('@serenity-kit/opaque')
    await opaque.ready
    return opaque
  } catch (error) {
    // The failed load is forgotten, so that the next call tries again: the network may be back by then.
    loading = undefined
    throw error
  }
}

/** Returns the library as soon as it can be used. */
export function opaqueReady(): Promise<Opaque> {
  loading ??= load()
  return loading
}

/** Starts to load the library for a later call. A failure is ignored here, since that call tries again. */
export function preloadOpaque(): void {
  opaqueReady().catch(() => {})
}

/** Begins to register `secret`; `finish` turns the server's response into the record that the server keeps. */
export function startRegistration({ client }: Opaque, secret: string) {
  const { clientRegistrationState, registrationRequest } = client.startRegistration({ password: secret })
  return {
    registrationRequest,
    finish: (registrationResponse: string): string =>
      client.finishRegistration({
        clientRegistrationState,
        registrationResponse,
        password: secret,
        keyStretching: OPAQUE_KEY_STRETCHING,
      }).registrationRecord,
  }
}

/** Begins to prove `secret`; `finish` returns the proof, or undefined when another secret is registered. */
export function startProof({ client }: Opaque, secret: string) {
  const { clientLoginState, startLoginRequest } = client.startLogin({ password: secret })
  return {
    startLoginRequest,
    finish: (loginResponse: string): string | undefined =>
      client.finishLogin({
        clientLoginState,
        loginResponse,
        password: secret,
        keyStretching: OPAQUE_KEY_STRETCHING,
      })?.finishLoginRequest,
  }
}
