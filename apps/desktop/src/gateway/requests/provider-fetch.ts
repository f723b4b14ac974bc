import { Agent } from 'undici'

/** Sends one call to a provider. A redirect is an answer like any other. */
export type ProviderFetch = (url: string, request: ProviderRequest) => Promise<Response>

export interface ProviderRequest {
  method: 'GET' | 'POST'
  headers: Record<string, string>
  body?: Uint8Array<ArrayBuffer>
  redirect: 'manual'
  signal: AbortSignal
}

/**
 * The failure of a call of which nothing has left this computer: it is offline, or the call was given up before there was a
 * connection. After any other failure nobody knows what the provider will charge.
 */
export class NothingSentError extends Error {}

/** A model may think for minutes before it says the first word. How long a call may take is for the gateway to say. */
const patient = new Agent({ headersTimeout: 0, bodyTimeout: 0 })

export const fetchFromProvider: ProviderFetch = async (url, request) => {
  let isSent = false
  const dispatcher = patient.compose((dispatch) => (options, handler) => {
    return dispatch(options, {
      // There is a connection, and the next step writes to it.
      onRequestStart(...start) {
        isSent = true
        handler.onRequestStart?.(...start)
      },
      onResponseStart: (...head) => handler.onResponseStart?.(...head),
      onResponseData: (...data) => handler.onResponseData?.(...data),
      onResponseEnd: (...end) => handler.onResponseEnd?.(...end),
      onResponseError: (...failure) => handler.onResponseError?.(...failure),
    })
  })
  try {
    return await fetch(url, { ...request, dispatcher } as RequestInit)
  } catch (error) {
    throw isSent ? error : new NothingSentError('nothing was sent', { cause: error })
  }
}
