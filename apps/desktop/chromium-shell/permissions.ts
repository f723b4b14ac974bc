/** What a page may do, which the app decides. */
import type { DesktopContents, DesktopRuntime, DesktopSession } from '../src/runtime/desktop-runtime.ts'

type RequestHandler = Parameters<DesktopSession['setPermissionRequestHandler']>[0]
type CheckHandler = Parameters<DesktopSession['setPermissionCheckHandler']>[0]

/** What pages ask for, as Electron and as Chromium call it. Chromium refuses all else. */
const CHROMIUM_NAMES = new Map([
  ['clipboard-sanitized-write', 'clipboard-write'],
  ['clipboard-read', 'clipboard-read'],
  ['geolocation', 'geolocation'],
  ['media', 'camera'],
  ['notifications', 'notifications'],
])

export type Permissions = ReturnType<typeof createPermissions>

export function createPermissions(clipboard: DesktopRuntime['clipboard']) {
  // Electron allows everything, too, as long as the app says nothing.
  let onRequest: RequestHandler = (_contents, _permission, answer) => answer(true)
  let onCheck: CheckHandler = () => true

  const session: DesktopSession = {
    setPermissionRequestHandler(handler) {
      onRequest = handler
    },
    setPermissionCheckHandler(handler) {
      onCheck = handler
    },
    // Chromium checks the spelling only of whoever has turned that on.
    setSpellCheckerLanguages() {},
    setSpellCheckerEnabled() {},
  }

  /** Returns whether the app allows it, under Chromium's name. Text that the page may copy then lies in the clipboard. */
  async function ask(contents: DesktopContents, permission: string, copied: unknown) {
    const name = CHROMIUM_NAMES.get(permission)
    if (!name) return null
    const isRequested = await new Promise<boolean>((answer) => onRequest(contents, permission, answer))
    const isGranted = isRequested && onCheck(contents, permission)
    if (isGranted && typeof copied === 'string') await clipboard.writeText(copied)
    return { name, isGranted }
  }

  return { session, ask }
}
