import type { DesktopApp } from '../runtime/desktop-runtime.ts'
import { deepLinkFromArgs } from './deep-links.ts'

interface SingleInstance {
  app: Pick<DesktopApp, 'requestSingleInstanceLock' | 'quit' | 'on'>
  focus: () => void
  /** Takes the deep link with which the app was started again. */
  open: (link: string) => void
}

/**
 * Keeps the app to one process for each user. Returns false in a second one, which quits.
 *
 * Starting the app again brings its window back. Where the system shows no tray icons, that is the only way to a window
 * that was closed.
 */
export function installSingleInstance({ app, focus, open }: SingleInstance): boolean {
  if (!app.requestSingleInstanceLock()) {
    app.quit()
    return false
  }

  app.on('second-instance', (_event, args) => {
    focus()
    const link = deepLinkFromArgs(args)
    if (link) open(link)
  })
  // macOS hands a link to the running app, and starts no second one.
  app.on('open-url', (event, url) => {
    event.preventDefault()
    const link = deepLinkFromArgs([url])
    if (!link) return
    focus()
    open(link)
  })
  return true
}
