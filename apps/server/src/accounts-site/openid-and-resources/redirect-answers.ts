/** Where the browser goes from the authorization endpoint. */
import type { Answer } from '../../http/answers.ts'
import { withAnswer } from '../../oauth/redirect-uris.ts'
import { redirect } from '../common/site-answers.ts'

/** Sends the browser back to the client. */
export function backToClient(redirectUri: string, parameters: { code: string } | { error: string }, state: string) {
  return redirect(withAnswer(redirectUri, { ...parameters, state }))
}

/** Sends the browser to the sign-in page, which then opens `returnTo`, a path of this server with its query. */
export function toSignIn(returnTo: string): Answer {
  return redirect(`/sign-in?${new URLSearchParams({ returnTo })}`)
}
