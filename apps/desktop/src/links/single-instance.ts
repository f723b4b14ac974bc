import type { DesktopApp } from '../runtime/desktop-runtime.ts'
import { deepLinkFromArgs } from './deep-links.ts'

type OnSecondStart = (args: readonly string[]) => void

interface FrontOptions {
  focus: () => void
  /** Takes the deep link with which the app was started again. */
  open: (link: string) => void
}

/**
 * Returns what a running app does when it is started again. That brings its window back: where the system shows no tray
 * icons, it is the only way to a window that was closed.
 */
export function comeToFront({ focus, open }: FrontOptions): OnSecondStart {
  return (args) => {
    focus()
    const link = deepLinkFromArgs(args)
    if (link) open(link)
  }
}

/** Keeps the app to one process for each user. Returns false in a second one, which quits. */
export function installSingleInstance(
  app: Pick<DesktopApp, 'requestSingleInstanceLock' | 'quit' | 'on'>,
  onSecondStart: OnSecondStart,
): boolean {
  if (!app.requestSingleInstanceLock()) {
    app.quit()
    return false
  }

  app.on('second-instance', (_event, args) => onSecondStart(args))
  // macOS hands a link to the running app, and starts no second one.
  app.on('open-url', (event, url) => {
    event.preventDefault()
    if (deepLinkFromArgs([url])) onSecondStart([url])
  })
  return true
}
