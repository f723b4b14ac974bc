import { type App, updateOpen } from './app.ts'

const TOAST_MS = 2600

let newestToast = 0

/** Shows a short message for a moment. The next toast replaces it. */
export function showToast(app: App, toast: string): void {
  const shown = ++newestToast
  updateOpen(app, { toast })
  setTimeout(() => {
    if (shown === newestToast) updateOpen(app, { toast: '' })
  }, TOAST_MS)
}
