/** What a page may do, which the app decides. */
import type { DesktopRuntime, DesktopSession } from '../src/runtime/desktop-runtime.ts'
import type { Contents } from './contents.ts'

type RequestHandler = Parameters<DesktopSession['setPermissionRequestHandler']>[0]
type CheckHandler = Parameters<DesktopSession['setPermissionCheckHandler']>[0]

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
  }

  /** Returns whether the app allows it. Text that the page may copy then lies in the clipboard. */
  async function ask(contents: Contents, permission: string, copied: string | undefined): Promise<boolean> {
    const isGranted = await new Promise<boolean>((answer) => onRequest(contents, permission, answer))
    if (!isGranted || !onCheck(contents, permission)) return false
    if (copied !== undefined) await clipboard.writeText(copied)
    return true
  }

  return { session, ask }
}
