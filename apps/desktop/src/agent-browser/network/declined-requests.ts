/** Keeps a page from doing by itself, or by its site's redirect, what the owner has declined. */
import type { PageRequest } from '../driver/browser-driver.ts'
import { SAFE_METHODS } from '../risk/risky-address.ts'
import type { BrowserSession } from '../sessions/browser-session.ts'
import { withoutFragment } from './change-window.ts'
import { block, noteRefusal } from './network-gate.ts'

export function isDeclined(session: BrowserSession, request: PageRequest): boolean {
  const { declined, handOver, changeWindow } = session
  const { url, method, resourceType } = request
  const isChange = !SAFE_METHODS.includes(method.toUpperCase())
  const isPage = resourceType === 'mainFrame'
  // She may do it herself.
  if (handOver && !handOver.isGuarded) return false
  // The gate lets a page post by itself only where it goes on to another one. All of the agent's own form has been compared.
  if (isChange && (!isPage || changeWindow?.expected?.url === withoutFragment(url))) return false
  const found = declined.find({ method: isChange ? 'POST' : 'GET', url })
  if (!found) return false

  if (isPage && changeWindow) changeWindow.declined = found
  if (resourceType === 'xhr') noteRefusal(session, false)
  return !block(session, 'unknown', request)
}
