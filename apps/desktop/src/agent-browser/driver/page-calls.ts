/** Runs scripts beside those of a page. The page can hang, and then no answer ever comes. */
import type { DesktopWindow } from '../../runtime/desktop-runtime.ts'
import { endsInTime, type Timers } from './in-time.ts'

/** The number of the world in which they run. */
export const ISOLATED_WORLD = 1004

const CALL_TIMEOUT_MS = 10_000
const CRASH_TIMEOUT_MS = 2000

export function createPageCalls({ webContents: contents }: DesktopWindow, timers: Timers) {
  let isHanging = false
  let onGone = () => {}
  contents.on('render-process-gone', () => onGone())

  return {
    async call(script: string): Promise<string> {
      // Whoever was told that the page doesn't answer must not find later that it did the work after all.
      const code = `if (Date.now() < ${Date.now() + CALL_TIMEOUT_MS}) {\n${script}\n}`
      const answer = contents.executeJavaScriptInIsolatedWorld(ISOLATED_WORLD, [{ code }])
      if (!(await endsInTime(answer, CALL_TIMEOUT_MS, timers))) {
        isHanging = true
        throw new Error('the page does not answer')
      }
      isHanging = false
      // The engine answers nothing where a script has failed.
      const text: unknown = await answer
      if (typeof text !== 'string') throw new Error('the page could not run the script')
      return text
    },

    /** Ends a page that hangs. It would keep the next page of its site from coming. */
    async endHangingPage() {
      if (!isHanging) return
      isHanging = false
      const gone = new Promise<void>((resolve) => {
        onGone = resolve
      })
      contents.forcefullyCrashRenderer()
      await endsInTime(gone, CRASH_TIMEOUT_MS, timers)
    },
  }
}
