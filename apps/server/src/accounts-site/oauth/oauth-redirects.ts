/** Where the browser goes from the authorization endpoint. */
import type { Answer } from '../../http/answers.ts'
import { redirect } from '../common/site-answers.ts'

/** Sends the browser back to the client. `parameters` replace those of the same names in the registered address. */
export function backToClient(redirectUri: string, parameters: { code: string } | { error: string }, state: string) {
  const address = new URL(redirectUri)
  for (const [name, value] of Object.entries({ ...parameters, state })) address.searchParams.set(name, value)
  return redirect(address.href)
}

/** Sends the browser to the sign-in page, which then opens `returnTo`, a path of this server with its query. */
export function toSignIn(returnTo: string): Answer {
  return redirect(`/sign-in?${new URLSearchParams({ returnTo })}`)
}
