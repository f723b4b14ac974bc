/**
 * The client's side of OPAQUE: a password proves itself to the server without leaving the device.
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
    // Forgotten, so that the next operation tries again: the network may be back by then.
    loading = undefined
    throw error
  }
}

/** Completes when OPAQUE can be used. */
export function opaqueReady(): Promise<Opaque> {
  loading ??= load()
  return loading
}

/** Starts loading for whoever comes next. A failure is theirs to see: they load again. */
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

/** Begins to prove `secret`; `finish` answers the proof, or nothing when the secret is not the registered one. */
export function startLogin({ client }: Opaque, secret: string) {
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
