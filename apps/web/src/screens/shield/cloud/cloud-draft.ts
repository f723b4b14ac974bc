/** What the owner types for a new cloud ticket, and what is wrong with it. */
import type { CloudTicketRequest } from '@orvane-tavra/desktop-bridge'
import type { ShieldProvider } from '../pieces/apps-and-providers.ts'

export interface CloudDraft {
  label: string
  provider: ShieldProvider['id']
  models: string
  /** Both limits are in dollars. */
  daily: string
  total: string
  days: string
  /** Whether the owner has looked that OpenRouter adds nothing to a call's price. */
  confirmed: boolean
}

export const EMPTY_CLOUD_DRAFT: CloudDraft = {
  label: '',
  provider: 'openrouter',
  models: '',
  daily: '1',
  total: '20',
  days: '7',
  confirmed: false,
}

export const LENGTHS = { '1': '1 day', '7': '7 days', '14': '14 days', '30': '30 days' }

export const MODEL_EXAMPLES: Readonly<Record<CloudDraft['provider'], string>> = {
  openrouter: 'openai/gpt-5-nano',
  openai: 'gpt-4o-mini',
  anthropic: 'claude-haiku-4-5',
}

const MAX_MODELS = 32
const MAX_LABEL = 60

/** Returns the amount if it is whole cents up to a thousand dollars. */
function wholeCents(text: string): number | null {
  const dollars = Number(text)
  const isAmount = dollars > 0 && dollars <= 1000
  return isAmount && Math.abs(dollars * 100 - Math.round(dollars * 100)) < 0.000_001 ? dollars : null
}

export function cloudModelList(text: string): string[] {
  return [...new Set(text.split(/[\s,]+/).filter(Boolean))].slice(0, MAX_MODELS)
}

/** Returns what has to change first, or an empty text. */
export function cloudTicketProblem({ label, provider, models, daily, total, confirmed }: CloudDraft): string {
  const [dailyLimit, totalLimit] = [wholeCents(daily), wholeCents(total)]
  if (!label.trim()) return 'Give the ticket a name, like “Claude bench run”.'
  if (label.trim().length > MAX_LABEL) return 'Keep the name to 60 characters.'
  if (cloudModelList(models).length === 0) return 'Add at least one model the agent may use.'
  if (!dailyLimit) return 'Choose a daily limit in whole cents, from $0.01 to $1000.'
  if (!totalLimit) return 'Choose a total limit in whole cents, from $0.01 to $1000.'
  if (dailyLimit > totalLimit) return "The daily limit can't be more than the total limit."
  if (provider === 'openrouter' && !confirmed) {
    return 'Confirm that your OpenRouter account has no paid defaults switched on.'
  }
  return ''
}

export function cloudTicketRequest(draft: CloudDraft): CloudTicketRequest {
  const { label, provider, models, daily, total, days, confirmed } = draft
  return {
    label: label.trim(),
    provider,
    models: cloudModelList(models),
    dailyCap: { kind: 'usd', amount: Number(daily) },
    lifetimeCap: { kind: 'usd', amount: Number(total) },
    expiresInDays: Number(days),
    noPaidDefaultsConfirmed: provider === 'openrouter' && confirmed,
  }
}
