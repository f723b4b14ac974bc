import type { RequestDrafts } from '../../screens/agents/questions/access-request.ts'
import type { App } from '../app.ts'

/** What the owner has changed in agents' requests before they answer. A lock takes it away with the session. */
export function requestDrafts({ unlocked }: App): RequestDrafts {
  const drafts: RequestDrafts = unlocked?.requestDrafts ?? new Map()
  if (unlocked) unlocked.requestDrafts = drafts
  return drafts
}
