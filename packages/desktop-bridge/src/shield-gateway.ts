/**
 * What the page may ask of Shield, through which AI apps on the computer use the owner's API keys.
 *
 * Only plain data goes either way, and never a key or a token. Times are ISO 8601 texts, money is in dollars. What is refused
 * fails with one sentence for the owner.
 */
import type { ActionRules } from './browser-rules.ts'

/** How much an app may use in a day: so many dollars, or so many calls. */
export interface ShieldCap {
  kind: 'usd' | 'requests'
  amount: number
}

export type KeepOff = 'manual' | 'hour' | 'morning'

export interface ShieldStatus {
  on: boolean
  /** A sentence for the owner when Shield can't work, or can't read what she has set. Then the lists say nothing. */
  problem?: string
  locked?: boolean
  /** Whether AI apps may use keys now. */
  accessOn?: boolean
  /** How long access stays off. */
  accessKeepOff?: KeepOff
  refusedSinceOff?: number
  cloudTickets?: boolean
  agentBrowser?: boolean
}

/** A credential with which an app can call a provider past Shield: an environment variable, or a file. */
export interface ShieldWarning {
  kind: 'env' | 'file'
  provider?: string
  name: string
}

export type ProviderRule = 'allowed' | 'ask' | 'never'

/** What one connected app may use. */
export interface ShieldTicket {
  id: string
  /** `cloud` for a ticket that an agent elsewhere has. */
  app: string
  kind?: 'cloud'
  rules: Record<string, ProviderRule>
  /** For each provider the vault's item with its key. */
  items?: Record<string, string>
  dailyCap: ShieldCap
  /** In the unit of the cap. */
  spentToday: number
  history?: number[]
  expiresAt?: string | null
  revokedAt?: string | null
  ticketNo?: string
  warnings?: ShieldWarning[]
}

/** The ticket of an agent elsewhere, which calls one provider through this computer with one key of the owner's. */
export interface CloudTicket extends ShieldTicket {
  app: 'cloud'
  kind: 'cloud'
  label: string
  provider: string
  models: string[]
  /** How much the agent may use in all. */
  lifetimeCap: ShieldCap
  spentTotal: number
  noPaidDefaultsConfirmed: boolean
  /** Why no call is let through any more, although the ticket hasn't ended. */
  suspended: 'usage_mismatch' | 'overrun' | 'cost_unknown' | null
  relay: 'connecting' | 'connected' | 'offline' | 'ended'
  /** Whether it ended before its time, as it does when the app quits. Nobody knows on which day. */
  endedEarly: boolean
}

/** One call that went through Shield. */
export interface ShieldCall {
  time: string
  app: string
  provider: string
  model?: string | null
  result: string
  /** Null when nobody knows. */
  costUsd?: number | null
  ticketId?: string
}

/** An app that waits for the owner: it wants to use a provider, or has reached its daily cap. */
export interface ShieldRequest {
  id: string
  kind: 'ask' | 'limit'
  app: string
  provider?: string
  model?: string | null
  expiresAt: string
  spentToday: number
  dailyCap: ShieldCap
}

/** What an app's calls may reach. Each change has a higher revision. */
export interface FlowPolicy {
  strict: boolean
  allowedProviders: string[]
  revision: number
}

export interface ConnectedApp {
  id: string
  ticket: Pick<ShieldTicket, 'rules' | 'dailyCap'> & { expiresAt: string }
  warnings?: ShieldWarning[]
}

/** For an agent elsewhere. Its ticket goes to the clipboard, and never to the page. */
export interface CloudTicketRequest {
  label: string
  provider: string
  models: string[]
  dailyCap: ShieldCap
  lifetimeCap: ShieldCap
  expiresInDays: number
  noPaidDefaultsConfirmed: boolean
  /** Fewer of the provider's routes than the ticket would have. */
  routes?: string[]
}

export interface CopiedTicket {
  id: string
  copied: true
  expiresAt: string
}

/** An agent's work in a browser on this computer, in which Tavra signs in for it. */
export interface BrowserSession {
  id: string
  grantId: string
  /** The host of the page that is open. */
  site: string
  allowedHosts: string[]
  expiresAt: string
  startedAt: string
  lastActiveAt: string
  state: 'active' | 'waiting_for_you' | 'needs_you'
}

/** What such an agent waits for: a yes to one action, or something that only the owner can do in that browser. */
export interface BrowserRequest {
  id: string
  kind: 'approve_action' | 'needs_owner'
  site: string
  actionClass: string | null
  reason: string | null
  createdAt: string
  expiresAt: string
  /** The whole question. */
  text: string
}

/** One decision about an agent's action. */
export interface BrowserDecision {
  time: string
  site: string
  actionClass: string
  outcome: 'allowed' | 'blocked' | 'asked'
  sessionId: string
  agentId: string
  purpose: string
}

export interface BrowserState {
  on: boolean
  sessions: BrowserSession[]
  /** Oldest first. */
  requests: BrowserRequest[]
  /** Newest first. */
  activity: BrowserDecision[]
}

export interface BrowserSessionRequest {
  /** The login with which Tavra signs in. */
  itemId?: string | null
  allowedHosts: string[]
  actionRules?: Partial<ActionRules>
  purpose?: string
  expiresInMinutes: number
}

/** The methods of the host, by their names. The host checks whatever arrives. */
export interface ShieldGatewayMethods {
  status(): Promise<ShieldStatus>
  apps(): Promise<ShieldTicket[]>
  activity(): Promise<ShieldCall[]>
  pending(): Promise<ShieldRequest[]>
  providerKeys(): Promise<Record<string, string | null>>
  detectApps(): Promise<Record<string, 'found' | 'missing'>>
  previewConfig(app: string, provider?: string): Promise<{ file: string; text: string }>
  connect(request: { app: string; providers?: string[]; backup?: boolean }): Promise<ConnectedApp>
  updateTicket(
    id: string,
    change: { rules?: Record<string, ProviderRule>; dailyCap?: ShieldCap; expiresIn?: string },
  ): Promise<true>
  renew(id: string): Promise<ConnectedApp>
  revoke(id: string): Promise<true>
  disconnect(id: string): Promise<true>
  setProviderKey(provider: string, itemId: string): Promise<true>
  setAccess(isOn: boolean, options?: { keepOff?: KeepOff }): Promise<true>
  flowPolicy(connectionId: string): Promise<FlowPolicy>
  setFlowPolicy(connectionId: string, policy: Omit<FlowPolicy, 'revision'>): Promise<FlowPolicy>
  answer(requestId: string, answer: string): Promise<unknown>
  unlock(): Promise<boolean>
  createCloudTicket(request: CloudTicketRequest): Promise<CopiedTicket>
}

/** The methods for the browser in which agents work. The page has them only where that browser is switched on. */
export interface ShieldBrowserMethods {
  browserSessions(): Promise<BrowserState>
  endBrowserSession(id: string): Promise<true>
  answerBrowser(requestId: string, answer: 'approved' | 'declined' | 'done'): Promise<true>
  createBrowserSession(request: BrowserSessionRequest): Promise<CopiedTicket>
}

/** All of them by name. Each has the channel `tavra-desktop-shieldgw-` and its name. */
export const SHIELD_PAGE_METHODS = [
  'status',
  'apps',
  'activity',
  'pending',
  'providerKeys',
  'detectApps',
  'previewConfig',
  'connect',
  'updateTicket',
  'renew',
  'revoke',
  'disconnect',
  'setProviderKey',
  'setAccess',
  'flowPolicy',
  'setFlowPolicy',
  'answer',
  'unlock',
  'createCloudTicket',
] as const satisfies readonly (keyof ShieldGatewayMethods)[]

export type ShieldPageMethod = (typeof SHIELD_PAGE_METHODS)[number]

export const SHIELD_BROWSER_METHODS = [
  'browserSessions',
  'endBrowserSession',
  'answerBrowser',
  'createBrowserSession',
] as const satisfies readonly (keyof ShieldBrowserMethods)[]

export type ShieldBrowserMethod = (typeof SHIELD_BROWSER_METHODS)[number]
