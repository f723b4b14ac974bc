/** The address at which the owner answers agents, for all their requests or for one of them. */
const ROUTE = /^\/agents\/approvals(?:\/([\w.:-]{1,160}))?\/?$/

/** Returns null for another path. `requestId` is null where the path names none. */
export function matchApprovalsRoute(path: string): { requestId: string | null } | null {
  const match = ROUTE.exec(path)
  return match && { requestId: match[1] ?? null }
}

export const approvalsPath = (requestId?: string | null): string =>
  requestId ? `/agents/approvals/${encodeURIComponent(requestId)}` : '/agents/approvals'
