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

/** What a proof is made of, once the server has answered to its beginning. */
export interface BegunProof {
  clientLoginState: string
  loginResponse: string
  password: string
}

/** Returns the proof of a password, or undefined when another one is registered. The computation takes a while. */
export async function finishProof(begun: BegunProof): Promise<string | undefined> {
  const { client } = await opaqueReady()
  return client.finishLogin({ ...begun, keyStretching: OPAQUE_KEY_STRETCHING })?.finishLoginRequest
}
