/*
 * Shows two versions of an item in a table and collects, field by field, which one the merge
 * should take. The starting picks are worked out once, clicks add to them, and the save button
 * hands them to the caller as a plain object. Both saving and keeping both run through the same
 * feedback, so one blocks the other and a failure is shown in the dialog. The dialog doesn't close
 * itself after either: that is up to the caller.
 */
import {
  drawnName,
  type ItemPayload,
  type MergePicks,
  passkeysOfBoth,
  startingPicks,
  textOf,
} from '@orvane-tavra/web-core'
import { useState } from 'react'
import { Feedback } from '../../ui/Feedback.tsx'
import { ModalDialog } from '../../ui/ModalDialog.tsx'
import { useFeedback } from '../../ui/use-feedback.ts'
import { useKeptFocus } from '../../ui/use-kept-focus.ts'
import { useLongList } from '../../ui/use-long-list.tsx'
import './compare.css'
import { ComparedField, type Side } from './ComparedField.tsx'
import { COMPARE_SECRET_KEYS, fieldsToCompare, formatSavedAt } from './compare-fields.ts'

interface CompareVersionsDialogProps {
  /** The version that was saved first. */
  current: { payload: ItemPayload }
  /** The edit that came later, from another device. */
  copy: { payload: ItemPayload }
  /**
   * Gets the starting picks and those made by clicking. A field without an entry means the later
   * version, and so does one that was clicked back to `copy`.
   */
  onMerge: (picks: MergePicks) => unknown
  onKeepBoth: () => unknown
  onClose: () => void
}

/**
 * Two versions of an item side by side. For a field without a pick, the merge takes the version saved later. What only
 * the first version has, or a secret that is newer there, is picked from there. Passkeys of both are always kept.
 */
export function CompareVersionsDialog({ current, copy, onMerge, onKeepBoth, onClose }: CompareVersionsDialogProps) {
  // The function runs only on the first render, so the picks belong to the versions given then,
  // and other props don't reset them. In a Map, a field called `constructor` finds no inherited
  // value and falls back to the later version.
  const [picks, setPicks] = useState<ReadonlyMap<string, Side>>(
    () => new Map(Object.entries(startingPicks(current.payload, copy.payload))),
  )
  // One switch for all secrets, off whenever the dialog is mounted.
  const [showsSecrets, setShowsSecrets] = useState(false)
  const { busy, feedback, run } = useFeedback()
  const keptFocus = useKeptFocus<HTMLDivElement>()
  const fields = fieldsToCompare(current.payload, copy.payload)
  // Limits only the rows that are drawn. Picks for fields further down are still sent with the
  // merge.
  const { shown, showMore } = useLongList(fields)
  // Goes to the row for passkeys alone, which then offers no choice and shows the joined list.
  const passkeys = passkeysOfBoth(current.payload, copy.payload)
  // Looks at all fields, not just the rows on show. A secret that is the same in both stays masked
  // whatever the switch says, so it doesn't call for the button.
  const hidesSomething = fields.some(({ key, same }) => !same && COMPARE_SECRET_KEYS.has(key))

  return (
    <ModalDialog
      className="compare"
      title={`Two versions of ${drawnName(textOf(current.payload.title)) || 'this item'}`}
      description="Pick a version for each field that differs. Matching fields are merged automatically."
      closeLabel="Close compare dialog"
      closeOnBackdrop
      onClose={onClose}
    >
      {hidesSomething && (
        <div className="actions">
          <button
            type="button"
            className="button"
            aria-pressed={showsSecrets}
            onClick={() => setShowsSecrets(!showsSecrets)}
          >
            {showsSecrets ? 'Hide secrets' : 'Show secrets'}
          </button>
        </div>
      )}
      <table>
        <thead>
          <tr>
            <td />
            <th scope="col">{withTime('Saved first', current.payload)}</th>
            <th scope="col">{withTime('Saved later', copy.payload)}</th>
          </tr>
        </thead>
        <tbody>
          {shown.map((field) => (
            <ComparedField
              key={field.key}
              field={field}
              merged={field.key === 'passkeys' ? passkeys : null}
              pick={picks.get(field.key) ?? 'copy'}
              showsSecrets={showsSecrets}
              onPick={(side) => setPicks(new Map(picks).set(field.key, side))}
            />
          ))}
        </tbody>
      </table>
      {showMore}
      {feedback && <Feedback feedback={feedback} />}
      <div className="actions" {...keptFocus}>
        <button type="button" className="button" disabled={busy} onClick={() => run(onKeepBoth)}>
          Keep both as separate items
        </button>
        <button
          type="button"
          className="button button-main"
          disabled={busy}
          onClick={() => run(() => onMerge(Object.fromEntries(picks)))}
        >
          Save merged version
        </button>
      </div>
    </ModalDialog>
  )
}

/**
 * The empty text for a time that can't be read is filtered out, which leaves the label without a
 * dangling dot.
 */
const withTime = (label: string, { updatedAt }: ItemPayload) =>
  [label, formatSavedAt(updatedAt)].filter(Boolean).join(' · ')
