import type { ApprovalMode, VaultOperation } from '@orvane-tavra/agent-broker'

/** What an access rule would say, as far as its owner has chosen it. */
export interface AccessRule {
  /** The agent's name. */
  agentId?: string
  /** What the owner calls the item or vault. */
  targetLabel?: string
  operations?: readonly VaultOperation[]
  approvalMode?: ApprovalMode
  /** How long the rule holds, as the form shows it, for example "24 hours". */
  expiresLabel?: string
  maxUses?: number | null
  wholeVault?: boolean
}

interface OperationPhrases {
  operation: VaultOperation
  /** Names the target. In a list of several phrases, the others say "it". */
  first: (target: string) => string
  later: string
  denied: string
}

// biome-ignore format: a table reads by its columns
/** In the order in which operations are listed. */
const PHRASES: readonly OperationPhrases[] = [
  { operation: 'USE',    first: (target) => `use ${target} without seeing the value`, later: 'use it without seeing the value', denied: 'use it' },
  { operation: 'REVEAL', first: (target) => `see the value of ${target}`,             later: 'see its value',                   denied: 'see the value' },
  { operation: 'EDIT',   first: (target) => `change ${target}`,                       later: 'change it',                       denied: 'edit it' },
  { operation: 'SHARE',  first: (target) => `share ${target} with someone`,           later: 'share it',                        denied: 'share it' },
]

/** Says in everyday words what an agent can and can't do under a rule. `cannot` is empty when there is nothing to say. */
export function describeAccess({
  agentId = '',
  targetLabel = 'this item',
  operations = [],
  approvalMode = 'per_use',
  expiresLabel = '',
  maxUses,
  wholeVault = false,
}: AccessRule): { can: string; cannot: string } {
  const agent = agentId.trim() || 'This agent'
  const allowed = PHRASES.filter(({ operation }) => operations.includes(operation))
  const missing = PHRASES.filter((phrases) => !allowed.includes(phrases))
  const [first, ...others] = allowed
  if (!first) return { can: `${agent} can't do anything yet. Pick at least one permission.`, cannot: '' }

  const actions = inWords([first.first(targetLabel), ...others.map(({ later }) => later)], 'and')
  const limits = [approvalClause(allowed, approvalMode)]
  if (expiresLabel) limits.push(`for ${expiresLabel}`)
  if (Number.isInteger(maxUses) && maxUses! > 0) limits.push(`up to ${maxUses} ${maxUses === 1 ? 'time' : 'times'}`)

  const denied = missing.map((phrases) => phrases.denied)
  const denials = [inWords(denied, 'or'), wholeVault ? '' : 'touch other items'].filter(Boolean)
  return {
    can: `${agent} can ${actions}, ${limits.join(', ')}.`,
    cannot: denials.length ? `It can't ${denials.join(', or ')}.` : '',
  }
}

/** Only a use can go unasked: the owner approves every other operation, whatever the rule says. */
function approvalClause([first, ...others]: readonly OperationPhrases[], approvalMode: ApprovalMode): string {
  if (approvalMode !== 'none' || first?.operation !== 'USE') return 'each time after you approve'
  return others.length
    ? 'using it without asking, and only after you approve anything else'
    : 'without asking you each time'
}

/** Returns, for example, "a, b and c". */
function inWords(phrases: readonly string[], word: 'and' | 'or'): string {
  const last = phrases.at(-1) ?? ''
  return phrases.length > 1 ? `${phrases.slice(0, -1).join(', ')} ${word} ${last}` : last
}
