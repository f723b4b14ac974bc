/** The vault copies what its owner asks it to copy. It gets no other permission, and other pages get none at all. */
import { isAppNavigation } from '../app-scheme/app-url.ts'
import type { DesktopContents, DesktopSession } from '../runtime/desktop-runtime.ts'

const CLIPBOARD_WRITES = ['clipboard-sanitized-write', 'clipboard-write']

function allowsClipboardWrite(
  asking: DesktopContents | null,
  permission: string,
  main: DesktopContents | null,
): boolean {
  return main !== null && asking === main && CLIPBOARD_WRITES.includes(permission) && isAppNavigation(main.getURL())
}

export function installSessionGuards(session: DesktopSession, mainContents: () => DesktopContents | null): void {
  // It would fetch dictionaries from its maker, and the app promises to ask nobody but the vault server.
  session.setSpellCheckerLanguages([])
  session.setSpellCheckerEnabled(false)
  session.setPermissionRequestHandler((asking, permission, answer) =>
    answer(allowsClipboardWrite(asking, permission, mainContents())),
  )
  session.setPermissionCheckHandler((asking, permission) => allowsClipboardWrite(asking, permission, mainContents()))
}
