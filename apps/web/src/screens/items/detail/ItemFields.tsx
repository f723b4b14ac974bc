import {
  checkExpiry,
  confirmSecretChange,
  type FieldDefinition,
  ITEM_TYPES,
  type ItemPayload,
  itemTypeOf,
  listOf,
  textOf,
} from '@orvane-tavra/web-core'
import { useState } from 'react'
import { formatItemDate } from '../../../lib/item-texts.ts'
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
  const fields = type ? ITEM_TYPES[type].fields : []
  return (
    <dl>
      {fields.map((field) => (
        <ItemField key={field.key} field={field} payload={payload} onCopy={onCopy} />
      ))}
      <PreviousSecret payload={payload} onCopy={onCopy} onConfirm={onConfirmPrevious} />
      {type === 'login' && <Passkeys passkeys={listOf(payload.passkeys)} />}
      <div className="fact">
        <dt>Notes</dt>
        <dd>
          <div className="fact-value">
            <span>{textOf(payload.notes)}</span>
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
  if (field.totp) return <OneTimeCodeRow secret={value} title={textOf(payload.title)} onCopy={onCopy} />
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

interface PreviousSecretProps extends Pick<ItemFieldsProps, 'payload' | 'onCopy'> {
  onConfirm: (payload: ItemPayload) => void
}

/** The previous secret, which is kept until the person confirms that the current one works. */
function PreviousSecret({ payload, onCopy, onConfirm }: PreviousSecretProps) {
  const [asks, setAsks] = useState(false)
  const [previous] = listOf(payload.secretHistory)
  const value = textOf(previous?.value)
  if (!value) return null
  return (
    <FieldRow
      label="Previous value"
      value={value}
      secret
      meta={previous?.replacedAt && `replaced ${formatItemDate(previous.replacedAt)}`}
      onCopy={onCopy}
    >
      <button type="button" className="button" onClick={() => setAsks(true)}>
        Confirm it works
      </button>
      {asks && (
        <DeletePreviousDialog
          what={payload.type === 'login' ? 'password' : 'secret'}
          onDelete={() => onConfirm(confirmSecretChange(payload))}
          onClose={() => setAsks(false)}
        />
      )}
    </FieldRow>
  )
}

function Passkeys({ passkeys }: { passkeys: readonly unknown[] }) {
  if (passkeys.length === 0) return null
  return (
    <div className="fact">
      <dt>{passkeys.length === 1 ? 'Passkey' : 'Passkeys'}</dt>
      <dd>
        <div className="fact-value">
          {passkeys.map((passkey, index) => {
            // Passkeys come from websites and other clients, so each part may be anything.
            const { rpId, userName, userDisplayName, createdAt } = Object(passkey)
            const addedOn = formatItemDate(createdAt)
            return (
              // biome-ignore lint/suspicious/noArrayIndexKey: the rows keep no state, and a passkey may lack an id
              <p key={index}>
                <b>{textOf(userName) || textOf(userDisplayName) || 'Account'}</b> · {textOf(rpId)}
                {addedOn && ` · added ${addedOn}`}
              </p>
            )
          })}
        </div>
      </dd>
    </div>
  )
}
