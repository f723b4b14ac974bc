/**
 * Uses that wait for the owner, and when their wait is over.
 *
 * An AI app on the owner's computer comes back to such a use through the owner's companion. The companion forgets it after
 * a while, and nobody can come back to it then. So the server withdraws the request to the owner after the same time.
 */

/** How the runs begin that a companion has started. */
export const COMPANION_RUN = 'mcp-run-'
export const COMPANION_WAIT_MS = 10 * 60_000

/** The decider of a request that could lead to nothing any more. The owner hasn't said no. */
export const STALE = 'system:stale'
