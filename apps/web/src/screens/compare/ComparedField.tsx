/*
 * Draws one row of the comparison, either as a disabled button with the outcome or as two buttons
 * to pick from. The pick and the switch for secrets come from the dialog, and a click only reports
 * the side, so the pressed look changes when the dialog passes the new pick back.
 */
import type { ConflictField } from '@orvane-tavra/web-core'
import { useId } from 'react'
import { piecesOf } from '../../ui/LongText.tsx'
import { COMPARE_SECRET_KEYS, compareFieldLabel, describeValue, maskedValue } from './compare-fields.ts'

/**
 * The order is that of the columns and has to match the dialog's headings. Each side is also the
 * key under which the field holds that version's value.
 */
const SIDES = [
  { side: 'current', saved: 'first' },
  { side: 'copy', saved: 'later' },
] as const

export type Side = (typeof SIDES)[number]['side']

interface ComparedFieldProps {
  field: ConflictField
  /** What the merge keeps of both versions, where there is nothing to choose. */
  merged: unknown[] | null
  pick: Side
  showsSecrets: boolean
  onPick: (side: Side) => void
}

/** One field in both versions. Where they differ, the person picks a version. */
export function ComparedField({ field, merged, pick, showsSecrets, onPick }: ComparedFieldProps) {
  // With the side added, it ties each button to its own value, since the label names just the
  // field and version.
  const id = useId()
  const label = compareFieldLabel(field.key)
  const isSecret = COMPARE_SECRET_KEYS.has(field.key)
  const look = isSecret ? 'chip compare-secret' : 'chip'

  // An equal secret is drawn as the mask of an empty text, so it shows 8 bullets whatever its
  // length.
  if (field.same || merged) {
    const outcome = field.same ? 'is the same in both' : 'of both versions are kept'
    return (
      <tr>
        <th scope="row">{label}</th>
        <td>
          <button type="button" className={look} disabled aria-label={`${label} ${outcome}`}>
            {isSecret ? maskedValue('') : piecesOf(describeValue(merged ?? field.current)) || '—'}
          </button>
        </td>
        <td aria-hidden="true">{field.same ? 'Same' : 'All kept'}</td>
      </tr>
    )
  }
  return (
    <tr>
      <th scope="row">{label}</th>
      {SIDES.map(({ side, saved }) => {
        // An empty value is shown as such even for a secret, so that nobody picks a mask with
        // nothing behind it.
        const text = describeValue(field[side])
        return (
          <td key={side}>
            <button
              type="button"
              className={look}
              aria-pressed={pick === side}
              aria-label={`${label} from the version saved ${saved}`}
              aria-describedby={id + side}
              onClick={() => onPick(side)}
            >
              <span id={id + side}>
                {text ? isSecret && !showsSecrets ? maskedValue(text) : piecesOf(text) : <em>Empty</em>}
              </span>
            </button>
          </td>
        )
      })}
    </tr>
  )
}
