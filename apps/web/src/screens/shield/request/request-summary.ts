/** What the owner is asked when an app waits for an answer, and what each answer has done. */
import type { ShieldCap, ShieldRequest } from '@orvane-tavra/desktop-bridge'
import { amountInCap, capText } from '../pieces/amounts.ts'
import { shieldAppName, shieldProviderName } from '../pieces/apps-and-providers.ts'
import type { Tone } from '../pieces/ShieldTag.tsx'

export type RequestAnswer = 'deny' | 'once' | 'always' | 'keep' | 'raise'

/** An app has used up what it may use in a day. */
interface LimitSummary {
  kind: 'limit'
  eyebrow: string
  title: string
  app: string
  body: string
  /** Null where there is no cap to raise. */
  raiseTo: ShieldCap | null
}

/** An app wants to use a provider for which the owner wants to be asked. */
interface AskSummary {
  kind: 'ask'
  eyebrow: string
  title: string
  app: string
  provider: string
  model: string
  why: string
  spent: string
}

export type RequestSummary = LimitSummary | AskSummary

export function requestSummary(request: ShieldRequest, now: number): RequestSummary {
  const { kind, dailyCap } = request
  const app = shieldAppName(request.app)
  if (kind === 'limit') {
    return {
      kind,
      eyebrow: 'Daily limit reached',
      title: `${app} reached its ${capText(dailyCap)} daily cap`,
      app,
      body: `Its calls are refused until midnight UTC. Only raise the cap if you expected ${app} to spend this much today.`,
      raiseTo: doubled(dailyCap),
    }
  }
  const provider = shieldProviderName(request.provider)
  return {
    kind,
    eyebrow: `Waiting for you · ${countdownText(request.expiresAt, now)}`,
    title: `${app} wants to use ${provider}`,
    app,
    provider,
    model: request.model || '—',
    why: `${app}'s ticket says Ask for ${provider}`,
    spent: `${amountInCap(request.spentToday, dailyCap)} of its ${capText(dailyCap)} cap`,
  }
}

/** "4:31", and "0:00" when the time is over. */
export function countdownText(time: string, now: number): string {
  const seconds = Math.max(0, Math.round((Date.parse(time) - now) / 1000))
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}

interface Outcome {
  tag: string
  tone: Tone
  sentence: string
}

export function requestOutcome(answer: RequestAnswer, request: ShieldRequest): Outcome {
  const app = shieldAppName(request.app)
  const provider = shieldProviderName(request.provider)
  const cap = capText(request.dailyCap)
  const raised = capText(doubled(request.dailyCap))
  const outcomes: Record<RequestAnswer, Outcome> = {
    once: { tag: 'ALLOWED', tone: 'ok', sentence: 'Allowed once. tavra will ask again next time.' },
    always: { tag: 'ALWAYS', tone: 'accent', sentence: `${app} can now use ${provider} without asking.` },
    deny: { tag: 'DENIED', tone: 'danger', sentence: `Denied. ${app} was told tavra refused the call.` },
    keep: { tag: 'KEPT', tone: 'ok', sentence: `Limit kept. ${app} can try again after midnight UTC.` },
    raise: {
      tag: 'RAISED',
      tone: 'accent',
      sentence: `${app} can spend up to ${raised} today. Back to ${cap} at midnight UTC.`,
    },
  }
  return outcomes[answer]
}

const doubled = (cap: ShieldCap | undefined): ShieldCap | null => (cap ? { ...cap, amount: cap.amount * 2 } : null)
