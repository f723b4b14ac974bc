/** What the owner fills in to give an agent access, and what a grant will say of it. */
import type { GrantTarget, VaultOperation } from '@orvane-tavra/agent-broker'
import type { DecryptedItem, ItemPayload } from '@orvane-tavra/web-core'
import { itemNames } from '@orvane-tavra/web-core/agent-console'
import type { VaultRecord } from '@orvane-tavra/web-core/records'
import { type ExpiryChoice, readLimits, type TermsForm, type TypedLimits } from '../grants/grant-terms.ts'
import { isAtProvider, normaliseAgentId } from '../identities/agent-presets.ts'
import { hostedAccessProblem, hostedAccessRemark, loginHost } from './hosted-access.ts'

export interface AccessForm extends TermsForm {
  /** As it was typed: an id, or a name. */
  agentId: string
  /** The value of the chosen target option. */
  target: string
  operations: readonly VaultOperation[]
}

/** What is emptied again once access was given. The rest serves for the next grant. */
export const EMPTIED = { purpose: '', spendPerUse: '', dailySpendLimit: '', unmetered: false, hostsText: '' } as const

export const NEW_FORM: AccessForm = {
  ...EMPTIED,
  agentId: '',
  target: '',
  operations: ['USE'],
  expires: '168',
  maxUses: '20',
  approvalMode: 'per_use',
}

export const GRANT_EXPIRY_CHOICES: readonly ExpiryChoice[] = ['24', '168', '720', '1']

export const GRANT_OPERATION_CHOICES = [
  { operation: 'USE', key: 'use' },
  { operation: 'REVEAL', key: 'reveal' },
  { operation: 'EDIT', key: 'edit' },
  { operation: 'SHARE', key: 'share' },
] as const

/** The operations that owners can give. */
export const ACTIVE_OPERATIONS: readonly VaultOperation[] = ['USE']

export interface TargetOption {
  value: string
  label: string
  target: GrantTarget
}

export const itemValue = (itemId: string) => `item:${itemId}`
export const vaultValue = (vaultId: string) => `vault:${vaultId}`

const AGENT_ITEMS: ReadonlySet<unknown> = new Set(['login', 'api_secret', 'secure_note'])

export function targetOptions(
  items: readonly DecryptedItem[],
  vault: Pick<VaultRecord, 'id'> | null,
): readonly TargetOption[] {
  const offered = items.filter(({ payload }) => AGENT_ITEMS.has(payload.type))
  const options = Array.from(itemNames(offered), ([id, label]): TargetOption => {
    return { value: itemValue(id), label, target: { type: 'item', id } }
  })
  if (!vault) return options
  const { id } = vault
  return [...options, { value: vaultValue(id), label: 'Every item in your vault', target: { type: 'vault', id } }]
}

/** Whether the owner may name the hosts to which the secret goes. A login goes to its saved website alone. */
export function allowedHostsApply(target: GrantTarget | undefined, items: readonly DecryptedItem[]): boolean {
  return target !== undefined && payloadOf(target, items)?.type !== 'login'
}

function payloadOf({ type, id }: GrantTarget, items: readonly DecryptedItem[]): ItemPayload | undefined {
  return type === 'item' ? items.find(({ record }) => record.id === id)?.payload : undefined
}

/** What the form comes to as it stands. */
export interface AccessChoice extends TypedLimits {
  option: TargetOption | undefined
  /** The id of the agent that was typed; empty when there can be none. */
  agentId: string
  canConnect: boolean
  hasHostsField: boolean
  /** Why the agent could never use what is chosen, or an empty text. */
  targetProblem: string
  /** What the owner has to know before they give this access, or an empty text. */
  remark: string
}

export function readAccessForm(
  form: AccessForm,
  options: readonly TargetOption[],
  items: readonly DecryptedItem[],
  canConnect: (agentId: string) => boolean,
): AccessChoice {
  const option = options.find(({ value }) => value === form.target)
  const agentId = normaliseAgentId(form.agentId)
  const payload = option && payloadOf(option.target, items)
  const hasHostsField = allowedHostsApply(option?.target, items)
  const hostsText = hasHostsField ? form.hostsText : siteOfLogin(agentId, payload)
  return {
    option,
    agentId,
    canConnect: canConnect(agentId),
    ...readLimits({ ...form, hostsText }),
    hasHostsField,
    targetProblem: option ? hostedAccessProblem(agentId, option.target, payload) : '',
    remark: option ? hostedAccessRemark(agentId, option.target) : '',
  }
}

/** The server lets a hosted agent use a login only at a host that the grant names. */
function siteOfLogin(agentId: string, payload: ItemPayload | undefined): string {
  return (payload && isAtProvider(agentId) && loginHost(payload)) || ''
}

/** Returns what keeps the owner from giving this access, in the order of the form, or an empty text. */
export function whatIsMissing({ operations, purpose }: AccessForm, choice: AccessChoice): string {
  const { option, agentId, canConnect, spendError, hostsError, targetProblem } = choice
  if (!agentId) return 'Choose an agent.'
  if (!canConnect) return 'This agent can’t be given access yet.'
  if (!option) return 'Choose an item.'
  if (operations.length === 0) return 'Choose what it can do.'
  if (!purpose.trim()) return 'Add a purpose.'
  return spendError || hostsError || targetProblem
}
