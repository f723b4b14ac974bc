/** What an agent elsewhere may do with a cloud ticket: which models and routes of one provider, for how much, how long. */

import { isKeyProvider, type KeyProvider } from '../../gateway/apps-and-providers.ts'
import { isCap } from '../../gateway/budget/budget-rows.ts'
import { refusal, refuse } from '../../gateway/gateway-error.ts'
import { pinnedTarget } from '../../gateway/guards/pinned-target.ts'
import { modelPrice, openrouterPrice } from '../../gateway/prices/price-tables.ts'
import { isVaultId } from '../../lib/plain-records.ts'

export interface CloudTicketPolicy {
  label: string
  provider: KeyProvider
  /** The item that has the provider's key. */
  itemId: string
  /** Such as `openai/chat/completions`. */
  routes: readonly string[]
  models: readonly string[]
  dailyCents: number
  lifetimeCents: number
  /** In milliseconds. */
  expiresAt: number
  /** The owner's word that an account at OpenRouter adds nothing by itself that costs more. */
  noPaidDefaultsConfirmed: boolean
}

export const CLOUD_MAX_DAYS = 30
const DAY_MS = 86_400_000
const MAX_LABEL = 60
const MAX_ROUTES = 8
const MAX_MODELS = 32
const MODEL = /^[A-Za-z0-9][\w.:/-]{0,99}$/

/** Checks what a ticket is asked for with, and returns it built afresh. */
export function cloudTicketPolicy(input: unknown, now: number): CloudTicketPolicy {
  if (typeof input !== 'object' || input === null) throw invalidPolicy()
  const fields = input as Record<string, unknown>
  const { provider, itemId, routes, models, dailyCents, lifetimeCents, expiresAt } = fields

  const label = typeof fields.label === 'string' ? fields.label.trim() : ''
  if (!label || label.length > MAX_LABEL || /[\p{Cc}\p{Cf}]/u.test(label)) throw invalidPolicy()
  if (!isKeyProvider(provider) || !isVaultId(itemId)) throw invalidPolicy()
  if (!isSetOf(routes, MAX_ROUTES) || !routes.every((route) => isRouteOf(provider, route))) throw invalidPolicy()
  if (!isSetOf(models, MAX_MODELS)) throw invalidPolicy()
  for (const model of models) {
    if (!MODEL.test(model)) throw invalidPolicy()
    const price = provider === 'openrouter' ? openrouterPrice(model) : modelPrice(provider, model)
    if (!price) refuse(400, 'model_unpriced')
  }
  if (!isCap(dailyCents) || !isCap(lifetimeCents) || dailyCents > lifetimeCents) throw invalidPolicy()
  if (!Number.isFinite(expiresAt) || Number(expiresAt) <= now) refuse(400, 'expired_policy')
  if (Number(expiresAt) > now + CLOUD_MAX_DAYS * DAY_MS) refuse(400, 'expiry_too_long')
  const noPaidDefaultsConfirmed = fields.noPaidDefaultsConfirmed === true
  if (provider === 'openrouter' && !noPaidDefaultsConfirmed) refuse(400, 'paid_defaults_unconfirmed')

  return {
    label,
    provider,
    itemId,
    routes: [...routes],
    models: [...models],
    dailyCents,
    lifetimeCents,
    expiresAt: Number(expiresAt),
    noPaidDefaultsConfirmed,
  }
}

const invalidPolicy = () => refusal(400, 'invalid_policy')

/** Whether a value is a list of texts that has some, not too many, and none of them twice. */
function isSetOf(value: unknown, most: number): value is string[] {
  if (!Array.isArray(value) || value.length === 0 || value.length > most) return false
  return value.every((entry) => typeof entry === 'string') && new Set(value).size === value.length
}

function isRouteOf(provider: KeyProvider, route: string): boolean {
  try {
    return pinnedTarget(`/${route}`).provider === provider
  } catch {
    return false
  }
}
