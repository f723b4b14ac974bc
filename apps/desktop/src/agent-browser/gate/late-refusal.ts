/** What a page wanted to send only after the agent had its answer, and the gate has refused. */
import type { BrowserSession } from '../sessions/browser-session.ts'

const NOTICE =
  'After your last click or text, Tavra has refused something that the page wanted to send. If the page says that it was sent or done, that may be wrong.'

/** Returns what adds the notice to the answer of a call that begins now. Each refusal is told once. */
export function lateRefusalTeller(session: BrowserSession) {
  // The call itself may begin to watch for others.
  const isDue = session.lateRefusal === 'untold'
  return <Answer>(answer: Answer): Answer => {
    if (!isDue && session.lateRefusal !== 'untold') return answer
    if (session.lateRefusal === 'untold') session.lateRefusal = 'unwatched'
    return { ...answer, notice: NOTICE }
  }
}
