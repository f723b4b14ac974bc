import type { DesktopRuntime, ParentWindow } from '../runtime/desktop-runtime.ts'

/** The vault's window, as far as menus need it. */
export interface MenuWindow {
  readonly window: ParentWindow | null
  focus(): void
  send(channel: string): void
}

interface Message {
  type: 'info' | 'error'
  title?: string
  message: string
  detail?: string
  icon?: string
}

/**
 * Shows a message, and completes when the person has closed it. Auto-lock and the vault server go on meanwhile.
 *
 * On macOS they would stop for a message that stands on no window, and a message on a hidden one isn't seen. So the
 * vault's window comes to the front first.
 */
export async function showMessage(
  dialog: DesktopRuntime['dialog'],
  vaultWindow: MenuWindow | null,
  message: Message,
): Promise<void> {
  vaultWindow?.focus()
  const parent = vaultWindow?.window
  if (parent && !parent.isDestroyed()) await dialog.showMessageBox(parent, message)
  else await dialog.showMessageBox(message)
}
