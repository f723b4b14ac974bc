import type { GrantTarget, VaultOperation } from '@orvane-tavra/agent-broker'
import { strictestMode } from '@orvane-tavra/passport-spec'
import { remember } from '../../../../lib/remember.ts'
import type { PassportRule, PassportRules } from '../../decision/decision-lookups.ts'
import { targetKey } from './target-key.ts'

export interface SnapshotPassports {
  /** Returns what the install's passport says about a target. The vault of a target that is gone is null. */
  rule(
    agentUid: string,
    operation: VaultOperation,
    target: GrantTarget & { vaultId: string | null },
  ): PassportRule | null
  /** Returns what the install's passport names, in the passport's order. */
  targets(agentUid: string): readonly GrantTarget[]
}

/** The newest passports of an account's installs. Each is read once, when it is first asked for. */
export function createSnapshotPassports(passports: PassportRules | null, accountId: string): SnapshotPassports {
  const newest = remember((agentUid: string) => {
    const { version = 0, rows = [] } = passports?.latest(accountId, agentUid) ?? {}
    const rules = rows.map(({ targetType, targetId, mode }) => ({ target: { type: targetType, id: targetId }, mode }))
    return {
      version,
      targets: rules.map(({ target }) => target),
      modes: new Map(rules.map(({ target, mode }) => [targetKey(target), mode])),
    }
  })

  return {
    rule(agentUid, operation, { type, id, vaultId }) {
      // Passports have rules for no other operation.
      if (operation !== 'USE') return null
      const { version, modes } = newest(agentUid)
      const ofTarget = modes.get(targetKey({ type, id }))
      const ofVault = vaultId === null ? undefined : modes.get(targetKey({ type: 'vault', id: vaultId }))
      const mode = strictestMode([ofTarget, ofVault])
      if (!mode) return null
      return { mode, source: { kind: 'passport', agentUid, rowType: mode === ofTarget ? type : 'vault', version } }
    },
    targets: (agentUid) => newest(agentUid).targets,
  }
}
