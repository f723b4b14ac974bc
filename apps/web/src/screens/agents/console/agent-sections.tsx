/**
 * The sections of the console, in the order of their tabs. The first three are steps: who may ask, what they may do, and
 * the owner's answers.
 */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import type { ComponentType } from 'react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { AccessMapSection } from '../access-map/AccessMapSection.tsx'
import { AgentListSection } from '../agent-list/AgentListSection.tsx'
import { AuditLogSection } from '../log/AuditLogSection.tsx'
import type { AuditChoice } from '../log/audit-choices.ts'
import { PassportsSection } from '../passports/PassportsSection.tsx'
import { ApprovalsSection } from '../questions/ApprovalsSection.tsx'
import type { RequestDrafts } from '../questions/access-request.ts'
import type { SecretsToRotate } from '../stop-all/use-stop-all.ts'
import type { AgentTargets } from '../targets/agent-targets.tsx'
import { TokensSection } from '../tokens/TokensSection.tsx'
import type { AgentActions, AgentData } from './agent-data.ts'
import type { AgentOverview } from './agent-overview.ts'
import type { AgentTokens } from './use-agent-tokens.ts'

/**
 * What the console has for its sections. Each names in its props what it needs of this, and reads by itself what no other
 * section shows.
 */
export interface SectionProps extends AgentOverview {
  calls: AgentCalls
  /** Whether the server has accounts. Only then agents have tokens. */
  accountsMode: boolean
  items: readonly DecryptedItem[]
  targets: AgentTargets
  /**
   * Another object each time that it was read: when a section opens, when the owner returns to the window and after each
   * change. What a section reads by itself can follow it.
   */
  data: AgentData
  tokens: AgentTokens
  /** The time at which grants, tokens and uses are judged. */
  now: number
  actions: AgentActions
  /** Reads `data` anew. */
  load: () => Promise<void>
  /** Null until all agents were stopped. */
  toRotate: SecretsToRotate | null
  /** What the owner has typed in answer to requests for access. */
  requestDrafts: RequestDrafts
  auditChoice: AuditChoice
  onChooseAudit: (changes: Partial<AuditChoice>) => void
  onGiveAccess: () => void
  onOpenAgent: (agentId: string, agentUid?: string) => void
  onOpenItem: (itemId: string) => void
  /** Absent where no desktop app answers. */
  onOpenShield?: () => void
  /** Gets what there is to tell the owner after they have answered a question. */
  onDecided: (message: string) => void
  /** Gets what there is to tell the owner of something that failed. */
  onError: (message: string) => void
}

interface AgentSection<Id = string> {
  id: Id
  label: string
  Section: ComponentType<SectionProps>
  /** How much there is behind the tab. */
  countIn?: (overview: AgentOverview) => number
  /** Said below the label of a step. */
  note?: (count: number) => string
}

const countAgents = ({ agentIds }: AgentOverview) => agentIds.length

const SECTIONS = [
  {
    id: 'access',
    label: 'Agent list',
    Section: AgentListSection,
    countIn: countAgents,
    note: (count) => `${count} ${count === 1 ? 'agent' : 'agents'}`,
  },
  {
    id: 'passports',
    label: 'Passports',
    Section: PassportsSection,
    countIn: countAgents,
    note: () => 'Rules per agent',
  },
  {
    id: 'approvals',
    label: 'Approvals',
    Section: ApprovalsSection,
    countIn: ({ waiting }) => waiting,
    note: (count) => (count ? `${count} waiting` : 'None waiting'),
  },
  { id: 'map', label: 'Access map', Section: AccessMapSection },
  { id: 'tokens', label: 'Tokens', Section: TokensSection, countIn: ({ activeTokens }) => activeTokens.length },
  { id: 'audit', label: 'Audit log', Section: AuditLogSection },
] as const satisfies readonly AgentSection[]

export type AgentSectionId = (typeof SECTIONS)[number]['id']
export const AGENT_SECTIONS: readonly AgentSection<AgentSectionId>[] = SECTIONS

export const agentSectionId = (value: unknown): AgentSectionId | undefined =>
  AGENT_SECTIONS.find(({ id }) => id === value)?.id
