/**
 * The end of the app.
 *
 * The runtime ends the process as soon as all windows are gone, and waits for nobody. So the app keeps it from that, and
 * ends the process itself once everything is closed.
 */
import { setTimeout as pause } from 'node:timers/promises'
import type { DesktopApp } from './runtime/desktop-runtime.ts'

/** How long that may take. The server on this computer gives open requests 8 seconds. */
const CLOSING_MS = 10_000

type Step = () => unknown

/** `leave` runs first, while the windows are still there. The end waits for it too. */
export function createAppEnd(app: Pick<DesktopApp, 'on' | 'quit' | 'exit'>, leave: Step) {
  const steps: Step[] = []
  const ended = Promise.withResolvers<void>()
  let isQuitting = false
  let isClosing = false

  async function finish(step: Step) {
    try {
      await step()
    } catch (error) {
      console.error('The app could not close everything:', error)
    }
  }

  app.on('before-quit', () => {
    isQuitting = true
    const left = finish(leave)
    steps.push(() => left)
  })
  app.on('will-quit', (event) => {
    event.preventDefault()
    // Whoever quits a second time doesn't cut the first end short.
    if (isClosing) return
    isClosing = true
    const deadline = pause(CLOSING_MS, undefined, { ref: false })
    void Promise.race([Promise.all(steps.map(finish)), deadline]).then(() => {
      app.exit()
      ended.resolve()
    })
  })

  return {
    /** Adds what has to end with the app. All steps begin at once, so that none waits for one that fails or takes long. */
    atEnd: (step: Step) => void steps.push(step),
    isQuitting: () => isQuitting,
    /** Completes once everything is closed. */
    quit(): Promise<void> {
      app.quit()
      return ended.promise
    },
  }
}
