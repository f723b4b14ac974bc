/** What the owner wants an agent elsewhere to have, checked. Each refusal is a sentence for the owner. */
import type { KeyProvider } from '../../gateway/apps-and-providers.ts'
import { isWithin } from '../../lib/plain-records.ts'
import { refuse } from '../sentences/shield-error.ts'
import { centsOf } from '../tickets/daily-cap.ts'

const MAX_LABEL = 60
const MAX_DAYS = 30
const DAY_MS = 24 * 60 * 60 * 1000

export const INVALID_CLOUD_TICKET = "That isn't a valid cloud ticket."

/** No agent elsewhere gets a route for embeddings: a ticket is for conversations. */
const CLOUD_ROUTES = {
  openai: ['openai/chat/completions', 'openai/responses'],
  openrouter: ['openrouter/chat/completions'],
  anthropic: ['anthropic/messages'],
} as const satisfies Record<KeyProvider, readonly string[]>

/**
 * The checks run in order and the first that fails refuses, so an owner sees one sentence at a
 * time. Money is in cents from here on, and now is in milliseconds.
 */
export function cloudTerms(request: Record<string, unknown>, provider: KeyProvider, now: number) {
  // Object() makes a missing or null cap an empty object, so it ends in the refusal below and not
  // in a TypeError.
  const dailyCents = centsOf(Object(request.dailyCap).amount)
  if (!dailyCents) refuse('Choose a daily limit in whole cents, from $0.01 to $1000.')
  const lifetimeCents = centsOf(Object(request.lifetimeCap).amount)
  if (!lifetimeCents) refuse('Choose a total limit in whole cents, from $0.01 to $1000.')
  // Equal limits pass. A daily 2001 cents against a total of 2000 doesn't.
  if (dailyCents > lifetimeCents) refuse("The daily limit can't be more than the total limit.")
  const { expiresInDays, models } = request
  if (!isWithin(expiresInDays, MAX_DAYS)) refuse('A cloud ticket lasts from 1 to 30 days.')
  return {
    label: labelIn(request),
    provider,
    routes: routesIn(request, provider),
    models: Array.isArray(models) ? models : [],
    dailyCents,
    lifetimeCents,
    expiresAt: now + expiresInDays * DAY_MS,
    noPaidDefaultsConfirmed: request.noPaidDefaultsConfirmed === true,
  }
}

function labelIn({ label }: Record<string, unknown>): string {
  // The length counts after trimming: 60 letters with a space on either side pass, 61 letters
  // don't.
  const trimmed = typeof label === 'string' ? label.trim() : ''
  if (!trimmed || trimmed.length > MAX_LABEL) refuse('Give the ticket a name of up to 60 characters.')
  return trimmed
}

/** A request can only take routes away. */
function routesIn({ routes }: Record<string, unknown>, provider: KeyProvider): string[] {
  const offered: readonly string[] = CLOUD_ROUTES[provider]
  if (routes === undefined) return [...offered]
  // An empty list needs its own check, because every() is true for it.
  const isNarrower = Array.isArray(routes) && routes.length > 0 && routes.every((route) => offered.includes(route))
  if (!isNarrower) refuse(INVALID_CLOUD_TICKET)
  // A route named twice is kept once, at its first place.
  return [...new Set(routes)]
}
