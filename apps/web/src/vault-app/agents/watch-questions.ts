import { OrvaneTavraApi } from '@orvane-tavra/web-core'
import { refusalOf } from '../../lib/agent-calls.ts'
import { inTime } from '../../lib/in-time.ts'
import { type App, updateOpen } from '../app.ts'
import { stepsOf } from '../steps.ts'
import { countQuestions } from '../sync/refresh-pending-counts.ts'

const LOOK_MS = 30_000

/**
 * Keeps the count of what agents ask the owner up to date while the vault is open and in sight: an agent waits for minutes
 * only. Returns the function that ends it.
 */
export function watchQuestions(app: App): () => void {
  const step = stepsOf(app)
  let isLooking = false

  async function look() {
    if (document.hidden || isLooking) return
    isLooking = true
    const waitingQuestions = await step(inTime(countQuestions(quietApi(app)))).catch((error) => {
      // The session has ended, and every later look would be refused too.
      if (refusalOf(error).status === 401) stop()
      return null
    })
    isLooking = false
    const isNews = waitingQuestions !== null && waitingQuestions !== app.state.get().open.waitingQuestions
    if (isNews) updateOpen(app, { waitingQuestions })
  }

  const timer = setInterval(look, LOOK_MS)
  document.addEventListener('visibilitychange', look)
  function stop() {
    clearInterval(timer)
    document.removeEventListener('visibilitychange', look)
  }
  return stop
}

/** Nobody has asked for this, so a refusal must not sign anybody out in the middle of what they are typing. */
function quietApi({ api: { baseUrl, token, userId, fetch: fetchImpl } }: App): OrvaneTavraApi {
  return new OrvaneTavraApi({ baseUrl, token, userId, fetchImpl })
}
