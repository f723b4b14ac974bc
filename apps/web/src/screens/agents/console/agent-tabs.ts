/** The sections of the console. The first three are steps: who may ask, what they may do, and the owner's answers. */

interface AgentTab<Id extends string> {
  id: Id
  label: string
  /** Said below the label of a step. */
  note?: (count: number) => string
}

const tab = <Id extends string>(id: Id, label: string, note?: AgentTab<Id>['note']): AgentTab<Id> => ({
  id,
  label,
  note,
})

export const AGENT_TABS = [
  tab('access', 'Agent list', (count) => `${count} ${count === 1 ? 'agent' : 'agents'}`),
  tab('passports', 'Passports', () => 'Rules per agent'),
  tab('approvals', 'Approvals', (count) => (count ? `${count} waiting` : 'None waiting')),
  tab('map', 'Access map'),
  tab('tokens', 'Tokens'),
  tab('audit', 'Audit log'),
] as const

export type AgentTabId = (typeof AGENT_TABS)[number]['id']

/** How much there is behind a tab. Missing where nothing is counted. */
export type AgentTabCounts = Readonly<Partial<Record<AgentTabId, number>>>

export const agentTabId = (value: unknown): AgentTabId | undefined => AGENT_TABS.find(({ id }) => id === value)?.id

export const labelOfTab = (tab: AgentTabId): string => AGENT_TABS.find(({ id }) => id === tab)!.label
