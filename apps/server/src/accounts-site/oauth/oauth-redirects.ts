/** Where the browser goes from the authorization endpoint. */
import type { Answer } from '../../http/answers.ts'
import { redirect } from '../common/site-answers.ts'

/** Back to the client, with a code or an error. They replace what the registered address says under their names. */
export function backToClient(redirectUri: string, parameters: { code: string } | { error: string }, state: string) {
  const address = new URL(redirectUri)
  for (const [name, value] of Object.entries({ ...parameters, state })) address.searchParams.set(name, value)
  return redirect(address.href)
}

/** To the sign-in page, which makes a new session and then opens `returnTo`, a path of this server with its query. */
export function toSignIn(returnTo: string): Answer {
  return redirect(`/sign-in?${new URLSearchParams({ returnTo })}`)
}
