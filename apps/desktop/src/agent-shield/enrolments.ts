/** Which agent of Agent Shield each AI app is: a small file of ids, without any key. */
import { readFileSync, writeFileSync } from 'node:fs'
import type { LocalAgentKey } from '@orvane-tavra/local-agents/agent-ids'

export interface Enrolments {
  get(agentKey: LocalAgentKey): string | undefined
  set(agentKey: LocalAgentKey, agentId: string): void
}

export function isShieldAgentId(value: unknown): value is string {
  return typeof value === 'string' && /^agent-[0-9a-f]{16}$/.test(value)
}

/** Reads the file afresh each time. One that can't be read counts as empty: the apps are enrolled again then. */
export function fileEnrolmentStore(path: string): Enrolments {
  function read(): Record<string, unknown> {
    try {
      return { ...JSON.parse(readFileSync(path, 'utf8')) }
    } catch {
      return {}
    }
  }
  return {
    get(agentKey) {
      const agentId = read()[agentKey]
      return isShieldAgentId(agentId) ? agentId : undefined
    },
    set: (agentKey, agentId) => writeFileSync(path, JSON.stringify({ ...read(), [agentKey]: agentId })),
  }
}
