import type { GrantTarget, TargetType, VaultOperation } from '@orvane-tavra/agent-broker'
import { type PassportMode, type PassportRow, strictestMode } from '@orvane-tavra/passport-spec'
import { remember } from '../../../../lib/remember.ts'
import type { PassportRule, PassportRules } from '../../decision/decision-lookups.ts'

export interface SnapshotPassports {
  /** Returns what the install's passport says about a target. The vault of a target that is gone is null. */
  rule(
    agentUid: string,
    operation: VaultOperation,
    target: GrantTarget & { vaultId: string | null },
  ): PassportRule | null
  /** Returns the rules of the install's passport, in the passport's order. */
  rows(agentUid: string): readonly PassportRow[]
}

/** A passport can take megabytes. */
const MAX_KEPT = 10

/** Where each target's rule is found. Kept for as long as the rows are, which the server shares among all requests. */
const modesByRows = new WeakMap<readonly PassportRow[], Record<TargetType, ReadonlyMap<string, PassportMode>>>()

function modesOf(rows: readonly PassportRow[]) {
  const known = modesByRows.get(rows)
  if (known) return known
  // An item and a vault may have the same id.
  const modes = { item: new Map<string, PassportMode>(), vault: new Map<string, PassportMode>() }
  for (const { targetType, targetId, mode } of rows) modes[targetType].set(targetId, mode)
  modesByRows.set(rows, modes)
  return modes
}

/** The newest passports of an account's installs. Each is read when it is asked for, and kept for a while. */
export function createSnapshotPassports(passports: PassportRules | null, accountId: string): SnapshotPassports {
  const newest = remember((agentUid: string) => {
    const { version = 0, rows = [] } = passports?.latest(accountId, agentUid) ?? {}
    return { version, rows, modes: modesOf(rows) }
  }, MAX_KEPT)

  return {
    rule(agentUid, operation, { type, id, vaultId }) {
      // Passports have rules for no other operation.
      if (operation !== 'USE') return null
      const { version, modes } = newest(agentUid)
      const ofTarget = modes[type].get(id)
      const ofVault = vaultId === null ? undefined : modes.vault.get(vaultId)
      const mode = strictestMode([ofTarget, ofVault])
      if (!mode) return null
      return { mode, source: { kind: 'passport', agentUid, rowType: mode === ofTarget ? type : 'vault', version } }
    },
    rows: (agentUid) => newest(agentUid).rows,
  }
}
