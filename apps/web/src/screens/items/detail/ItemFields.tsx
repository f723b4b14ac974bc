/*
 * Lays out an item's values as one description list: the fields of its type, then the previous
 * secrets, the passkeys of a login, and the notes. The payload may come from another client, so
 * values pass through `textOf` or `listOf` before they are drawn. Copying goes up through `onCopy`
 * with the value and its label. Confirming a new secret builds a changed payload and hands it to
 * `onConfirmPrevious`; nothing is saved here.
 */
import {
  checkExpiry,
  confirmSecretChange,
  type FieldDefinition,
  ITEM_TYPES,
  type ItemPayload,
  itemTypeOf,
  listOf,
  previousSecrets,
  textOf,
} from '@orvane-tavra/web-core'
import { useState } from 'react'
import { formatItemDate } from '../../../lib/item-texts.ts'
import { LongText } from '../../../ui/LongText.tsx'
import { useLongList } from '../../../ui/use-long-list.tsx'
import { DeletePreviousDialog } from './DeletePreviousDialog.tsx'
import { FieldRow } from './FieldRow.tsx'
import { OneTimeCodeRow } from './OneTimeCodeRow.tsx'

interface ItemFieldsProps {
  payload: ItemPayload
  onCopy: (value: string, label: string) => void
  onConfirmPrevious: (payload: ItemPayload) => void
}

/** What the item holds, in the order of its type. */
export function ItemFields({ payload, onCopy, onConfirmPrevious }: ItemFieldsProps) {
  const type = itemTypeOf(payload)
  // An item of an unknown type has no fields of its own, but its previous secrets and notes are
  // still shown.
  const fields = type ? ITEM_TYPES[type].fields : []
  return (
    <dl>
      {fields.map((field) => (
        <ItemField key={field.key} field={field} payload={payload} onCopy={onCopy} />
      ))}
      <PreviousSecrets payload={payload} onCopy={onCopy} onConfirm={onConfirmPrevious} />
      {type === 'login' && <Passkeys passkeys={listOf(payload.passkeys)} />}
      <div className="fact">
        <dt>Notes</dt>
        <dd>
          <div className="fact-value">
            <span>
              <LongText text={textOf(payload.notes)} />
            </span>
          </div>
        </dd>
      </div>
    </dl>
  )
}

interface ItemFieldProps extends Pick<ItemFieldsProps, 'payload' | 'onCopy'> {
  field: FieldDefinition
}

function ItemField({ field, payload, onCopy }: ItemFieldProps) {
  const { key, label, secret, mono, link } = field
  const value = textOf(payload[key])
  // The stored secret isn't what the person needs here, so this row shows the current code instead
  // of a FieldRow.
  if (field.totp) return <OneTimeCodeRow secret={value} title={textOf(payload.title)} onCopy={onCopy} />
  // The expiry is drawn in the normal typeface whatever its definition says, and it alone can
  // carry the "Expired" tag.
  const isExpiry = key === 'expiry'
  return (
    <FieldRow
      label={label}
      value={value}
      secret={secret}
      mono={mono && !isExpiry}
      link={link}
      grouped={key === 'number'}
      warning={isExpiry && checkExpiry(value).expired ? 'Expired' : undefined}
      onCopy={onCopy}
    />
  )
}

interface PreviousSecretsProps extends Pick<ItemFieldsProps, 'payload' | 'onCopy'> {
  onConfirm: (payload: ItemPayload) => void
}

/** With more previous values than this, the notes below them would be far away. */
const SHOWN_AT_FIRST = 10

/** The previous values of the secret, the newest first. They are kept until the person confirms that the present one works. */
function PreviousSecrets({ payload, onCopy, onConfirm }: PreviousSecretsProps) {
  // Both states live here and not in a row: the question concerns the whole history, though it is
  // drawn in the first row.
  const [asks, setAsks] = useState(false)
  const [showsAll, setShowsAll] = useState(false)
  const previous = previousSecrets(payload)
  // With 12 values, 10 are shown, and the tenth row carries the button "Show all 12". Once all are
  // shown the lengths match and the button goes. The question counts `previous`, not `shown`,
  // because a confirmation deletes the hidden ones too.
  const shown = showsAll ? previous : previous.slice(0, SHOWN_AT_FIRST)
  return shown.map(({ value, replacedAt }, index) => (
    <FieldRow
      key={textOf(value)}
      label={index === 0 ? 'Previous value' : `Previous value ${index + 1}`}
      value={textOf(value)}
      secret
      meta={replacedAt && `replaced ${formatItemDate(replacedAt)}`}
      onCopy={onCopy}
    >
      {index === 0 && (
        <button type="button" className="button" onClick={() => setAsks(true)}>
          Confirm it works
        </button>
      )}
      {index === 0 && asks && (
        <DeletePreviousDialog
          what={payload.type === 'login' ? 'password' : 'secret'}
          count={previous.length}
          onDelete={() => onConfirm(confirmSecretChange(payload))}
          onClose={() => setAsks(false)}
        />
      )}
      {index === SHOWN_AT_FIRST - 1 && previous.length > shown.length && (
        <button type="button" className="button" onClick={() => setShowsAll(true)}>
          Show all {previous.length}
        </button>
      )}
    </FieldRow>
  ))
}

function Passkeys({ passkeys }: { passkeys: readonly unknown[] }) {
  // The hook has to run before the early return: React needs the same hooks in the same order on
  // each render, and the list may become empty.
  const { shown, showMore } = useLongList(passkeys)
  if (passkeys.length === 0) return null
  return (
    <div className="fact">
      <dt>{passkeys.length === 1 ? 'Passkey' : 'Passkeys'}</dt>
      <dd>
        <div className="fact-value">
          {shown.map((passkey, index) => {
            // Passkeys come from websites and other clients, so each part may be anything.
            const { rpId, userName, userDisplayName, createdAt } = Object(passkey)
            // A missing or unreadable date leaves this empty, and then the "added" part is
            // dropped.
            const addedOn = formatItemDate(createdAt)
            return (
              // biome-ignore lint/suspicious/noArrayIndexKey: the rows keep no state, and a passkey may lack an id
              <p key={index}>
                <b>{textOf(userName) || textOf(userDisplayName) || 'Account'}</b> · {textOf(rpId)}
                {addedOn && ` · added ${addedOn}`}
              </p>
            )
          })}
          {showMore}
        </div>
      </dd>
    </div>
  )
}
