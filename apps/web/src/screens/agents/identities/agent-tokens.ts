/**
 * What is shown of agents' tokens and installs. One agent may be installed in several places. Each install has an id of
 * its own, and may have had several tokens.
 */
import type { AgentCredentialRecord } from '@orvane-tavra/agent-broker'
import { plainText } from '../../../lib/plain-text.ts'

export const TOKEN_STATUS_LABELS: Readonly<Partial<Record<string, string>>> = {
  active: 'Active',
  expired: 'Expired',
  revoked: 'Revoked',
  replaced: 'Replaced',
}

type Token = Partial<AgentCredentialRecord>

/** The list may be older than the moment that it is shown in, so the times decide beside the status. */
export function credentialStatus({ status, expiresAt, overlapUntil }: Token, now: number): string {
  if (status !== 'active') return status ?? 'unknown'
  const isOver = (time?: string | null) => Date.parse(time ?? '') <= now
  if (isOver(expiresAt)) return 'expired'
  return isOver(overlapUntil) ? 'replaced' : 'active'
}

/** Tells the installs of one agent apart. */
export const shortInstallId = (agentUid: string): string => agentUid.slice(-7).toUpperCase()

export function installLabel({ agentUid, label, channel, agentId }: Token): string {
  // An AI app brings the label of its token itself.
  const name = plainText(label ?? '') || channel || agentId || ''
  return agentUid ? `${name} (${shortInstallId(agentUid)})` : name
}

export interface AgentInstall {
  agentUid: string
  label: string
}

/** Returns each install of the agent once, by the first of its tokens. */
export function agentInstalls(tokens: readonly Token[], agentId: string): AgentInstall[] {
  const installs = new Map<string, AgentInstall>()
  for (const token of tokens) {
    const { agentUid } = token
    if (token.agentId !== agentId || !agentUid || installs.has(agentUid)) continue
    installs.set(agentUid, { agentUid, label: installLabel(token) })
  }
  return [...installs.values()]
}

/** Names the install that has asked for an approval, where it is known. */
export function approvalInstallLabel(tokens: readonly Token[], agentId: string, agentUid?: string): string | null {
  if (!agentUid) return null
  const install = agentInstalls(tokens, agentId).find((known) => known.agentUid === agentUid)
  return install?.label ?? `install ${shortInstallId(agentUid)}`
}

/** Returns the chosen install while it is there, or else the first. */
export function pickInstall(installs: readonly AgentInstall[], agentUid?: string | null): string | null {
  const install = installs.find((known) => known.agentUid === agentUid) ?? installs[0]
  return install?.agentUid ?? null
}
