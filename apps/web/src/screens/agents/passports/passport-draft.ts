/**
 * Rules that an owner chose before the agent was connected, as earlier versions of this page kept them on the device.
 * They can be saved once. Nothing writes them any more.
 */
import { isPlainObject } from '@orvane-tavra/agent-broker'
import { type PassportMode, STRICTEST_FIRST } from '@orvane-tavra/passport-spec'
import { readStored, writeStored } from '../../../lib/browser-storage.ts'
import type { Modes } from './passport-lines.ts'

const keyOf = (userId: string, agentId: string, agentUid: string) =>
  `ot.passportDraft.v2::${[userId, agentId, agentUid].map(encodeURIComponent).join('::')}`

export const passportDraftStore = {
  /** Returns null where there is no draft, or none that can be read. */
  read(userId: string, agentId: string, agentUid?: string | null): Modes | null {
    if (!userId || !agentId || !agentUid) return null
    try {
      const draft = JSON.parse(readStored('local', keyOf(userId, agentId, agentUid)) ?? 'null')
      const isMode = (value: unknown) => STRICTEST_FIRST.includes(value as PassportMode)
      return isPlainObject(draft) && Object.values(draft).every(isMode) ? (draft as Modes) : null
    } catch {
      return null
    }
  },

  /** Whether there is a draft that doesn't say for which install it was. It can't be used. */
  hasLegacy: (agentId: string): boolean => readStored('local', `ot.passportDraft.${agentId}`) !== null,

  clear(userId: string, agentId: string, agentUid: string) {
    writeStored('local', keyOf(userId, agentId, agentUid), null)
  },
}
