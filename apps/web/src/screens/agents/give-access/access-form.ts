/** What the owner fills in to give an agent access, and what a grant will say of it. */
import {
  type AccessGrant,
  type ApprovalMode,
  createGrant,
  type GrantTarget,
  type VaultOperation,
} from '@orvane-tavra/agent-broker'
import { type DecryptedItem, type ItemPayload, titleOf } from '@orvane-tavra/web-core'
import { grantDailySpendFields, grantSpendFields } from '@orvane-tavra/web-core/agent-console'
import type { VaultRecord } from '@orvane-tavra/web-core/records'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import { parseAllowedHosts } from '../grants/allowed-hosts.ts'
import { isAtProvider, normaliseAgentId } from '../identities/agent-presets.ts'
import { hostedAccessProblem, hostedAccessRemark, loginHost } from './hosted-access.ts'

export interface AccessForm {
  /** As it was typed: an id, or a name. */
  agentId: string
  /** The value of the chosen target option. */
  target: string
  operations: readonly VaultOperation[]
  purpose: string
  /** The value of an expiry choice: hours. */
  expires: string
  maxUses: string
  approvalMode: ApprovalMode
  spendPerUse: string
  unmetered: boolean
  dailySpendLimit: string
  hostsText: string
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

export const GRANT_EXPIRY_CHOICES = [
  { value: '24', label: '24 hours' },
  { value: '168', label: '7 days' },
  { value: '720', label: '30 days' },
  { value: '1', label: '1 hour' },
] as const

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
  const options = items
    .filter(({ payload }) => AGENT_ITEMS.has(payload.type))
    .map(({ record: { id }, payload }): TargetOption => {
      return { value: itemValue(id), label: titleOf(payload), target: { type: 'item', id } }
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

type LimitFields = Pick<AccessGrant, 'spendPerUseCents' | 'unmetered' | 'dailySpendLimitCents' | 'allowedHosts'>

/** What the form comes to as it stands. */
export interface AccessChoice {
  option: TargetOption | undefined
  /** The id of the agent that was typed; empty when there can be none. */
  agentId: string
  canConnect: boolean
  /** What the grant will say of costs and hosts. */
  limits: LimitFields
  spendError: string
  isCapWrong: boolean
  hasHostsField: boolean
  hostsError: string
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
  const amount = readFields(() => grantSpendFields(form.spendPerUse, form))
  const cap = readFields(() => grantDailySpendFields(form.dailySpendLimit))
  const payload = option && payloadOf(option.target, items)
  const hasHostsField = allowedHostsApply(option?.target, items)
  const hosts = hasHostsField ? parseAllowedHosts(form.hostsText) : { fields: siteOfLogin(agentId, payload), error: '' }
  return {
    option,
    agentId,
    canConnect: canConnect(agentId),
    limits: { ...amount.fields, ...cap.fields, ...hosts.fields },
    spendError: amount.error || cap.error,
    isCapWrong: cap.error !== '',
    hasHostsField,
    hostsError: hosts.error,
    targetProblem: option ? hostedAccessProblem(agentId, option.target, payload) : '',
    remark: option ? hostedAccessRemark(agentId, option.target) : '',
  }
}

/** Amounts that can't be read fail with a sentence for the person. */
function readFields(read: () => LimitFields): { fields: LimitFields; error: string } {
  try {
    return { fields: read(), error: '' }
  } catch (error) {
    return { fields: {}, error: sentenceOf(error) }
  }
}

/** The server lets a hosted agent use a login only at a host that the grant names. */
function siteOfLogin(agentId: string, payload: ItemPayload | undefined): Pick<LimitFields, 'allowedHosts'> {
  const host = payload && isAtProvider(agentId) ? loginHost(payload) : null
  return host ? { allowedHosts: [host] } : {}
}

export function isComplete({ operations, purpose }: AccessForm, choice: AccessChoice): boolean {
  const { option, agentId, canConnect, spendError, hostsError, targetProblem } = choice
  const isValid = !spendError && !hostsError && !targetProblem && agentId !== '' && canConnect
  return isValid && option !== undefined && operations.length > 0 && purpose.trim() !== ''
}

export const expiryOf = ({ expires }: AccessForm, now: number): string =>
  new Date(now + Number(expires) * 3_600_000).toISOString()

/** Fails with a sentence for the person when the grant wouldn't be valid. */
export function grantFromForm(
  form: AccessForm,
  { agentId, limits }: AccessChoice,
  target: GrantTarget,
  ownerUserId: string,
): AccessGrant {
  const { operations, purpose, maxUses, approvalMode } = form
  const grant = createGrant({
    id: crypto.randomUUID(),
    ownerUserId,
    agentId,
    target,
    operations: [...operations],
    purpose,
    expiresAt: expiryOf(form, Date.now()),
    maxUses: Number(maxUses),
    approvalMode,
  })
  return { ...grant, ...limits }
}
