/*
 * Turns rows of effective access into a list, each with its target, a label, a line of details and
 * the mode. The list is drawn even when the rules couldn't be loaded: a warning is added, and a
 * row without a mode gets the label for unknown. The wording for a whole vault differs from that
 * for a single item, which accessLabel and detailOf settle.
 */
import { PERMISSION_LABELS } from '@orvane-tavra/tavra-ui'
import { useLongList } from '../../../ui/use-long-list.tsx'
import { type AgentTargets, TargetTile } from '../targets/agent-targets.tsx'
import type { EffectiveAccessRow } from './effective-access.ts'
import { PASSPORT_MODE_LABELS } from './mode-labels.ts'

interface EffectiveAccessProps {
  rows: readonly EffectiveAccessRow[]
  targets: AgentTargets
  /**
   * Chooses the opening sentence only; the rows are drawn the same way.
   */
  isWholeVault: boolean
  /** The server couldn't say what is allowed. */
  hasFailed: boolean
}

/** What an install may do with each item that it knows of, all its grants and rules taken together. */
export function EffectiveAccess({ rows, targets, isWholeVault, hasFailed }: EffectiveAccessProps) {
  // Cuts the list alone. The sentence about Never looks at all rows, including those not shown
  // yet.
  const { shown, showMore } = useLongList(rows)
  return (
    <section className="group">
      <header>
        <h2>Effective access</h2>
        <p className="note">
          {isWholeVault
            ? 'A grant names the whole vault; each item is checked before use.'
            : 'These items are named by grants; each is checked before use.'}
          {rows.some(({ mode }) => mode === 'never') && ' Items marked Never are refused by its passport.'}
        </p>
        <div role="status">
          {hasFailed && (
            <p className="banner banner-warn access-unknown">
              <span>
                This passport’s rules didn’t load, so whether each item is allowed isn’t shown. Open the passport to
                check.
              </span>
            </p>
          )}
        </div>
      </header>
      {rows.length > 0 && (
        <ul className="card card-lines">
          {shown.map((row) => (
            <li key={row.key} className="line">
              <TargetTile targets={targets} target={row.target} />
              <span className="row-text">
                <b>{accessLabel(row, targets)}</b>
                <small>{detailOf(row)}</small>
              </span>
              <span className="tag">{PASSPORT_MODE_LABELS[row.mode ?? 'unknown']}</span>
            </li>
          ))}
        </ul>
      )}
      {showMore}
    </section>
  )
}

/** How many items of a vault are refused: "20+" where not all of them are known. */
const neverCount = ({ neverItems, itemExceptionsTruncated }: EffectiveAccessRow) =>
  `${neverItems.length}${itemExceptionsTruncated ? '+' : ''}`

/**
 * A vault may claim "Every item" only while its mode is allowed; ask, never and unknown get the
 * neutral label. With 20 known refusals and more left out, it ends in "except 20+".
 */
export function accessLabel(row: EffectiveAccessRow, targets: AgentTargets): string {
  if (row.target.type === 'item') return targets.label(row.target)
  if (row.mode !== 'allowed') return 'Vault access rule'
  return row.neverItems.length ? `Every item in your vault, except ${neverCount(row)}` : 'Every item in your vault'
}

/**
 * Typed more loosely so that any string can be looked up. An operation without a label is shown as
 * it is.
 */
const LABELS: Partial<Record<string, string>> = PERMISSION_LABELS

/** Returns the labels of everything that the grants allow. */
function operationLabels(grants: EffectiveAccessRow['grants']): string {
  // Names an operation once, however many grants allow it.
  const operations = new Set(grants.flatMap((grant) => grant.operations))
  return Array.from(operations, (operation) => LABELS[operation.toLowerCase()] ?? operation).join(', ')
}

function detailOf(row: EffectiveAccessRow): string {
  const { target, grants, neverItems } = row
  const parts = target.type === 'vault' ? ['Vault rule'] : []
  if (grants.length > 0) {
    // Grants with 1 of 5 and 2 of 3 uses spent read "3 of 8 uses".
    const sum = (field: 'usedCount' | 'maxUses') => grants.reduce((total, grant) => total + grant[field], 0)
    parts.push(operationLabels(grants), `${sum('usedCount')} of ${sum('maxUses')} uses`)
  }
  if (neverItems.length > 0) {
    // Compared as text, so that "1+" still takes the plural.
    const count = neverCount(row)
    parts.push(`${count} ${count === '1' ? 'item' : 'items'} set to Never`)
  }
  return parts.join(' · ')
}
