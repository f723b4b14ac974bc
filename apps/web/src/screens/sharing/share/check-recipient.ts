/**
 * What a person must see before they share with somebody.
 *
 * Nothing is shared without a ticked box, and only the card with the fingerprint has one. So a key that a sharing code
 * contradicts gets no card. A key that replaced a confirmed one gets none until a sharing code matches it or the person
 * says that they will check it.
 */
import {
  type RecipientPin,
  type RecipientPinStatus,
  type RecipientPins,
  recipientPinStatus,
  sharingCodeMatches,
} from '@orvane-tavra/web-core'
import { formatItemDate } from '../../../lib/item-texts.ts'
import type { Recipient } from '../../../lib/sharing-views.ts'

export interface RecipientCheck {
  isCodeWrong: boolean
  /** The key that the person confirmed earlier, if the recipient has another one now and no sharing code was given. */
  replacedPin: RecipientPin | null
  card: FingerprintCard | null
}

export interface FingerprintCard {
  label: string
  note?: string
  /** A quicker way than comparing fingerprints. */
  hint?: string
}

export function checkRecipient(
  { identity, code }: Pick<Recipient, 'identity' | 'code'>,
  pins: RecipientPins | null,
  isAcknowledged: boolean,
): RecipientCheck {
  const isCodeWrong = code !== null && !sharingCodeMatches(code, identity)
  if (!pins) return { isCodeWrong, replacedPin: null, card: null }

  const pinned = recipientPinStatus(pins, identity)
  const replacedPin = pinned.status === 'changed' && !code ? pinned.pin : null
  const isHeldBack = isCodeWrong || (replacedPin !== null && !isAcknowledged)
  return { isCodeWrong, replacedPin, card: isHeldBack ? null : fingerprintCard(pinned, code !== null) }
}

function fingerprintCard({ status, pin }: RecipientPinStatus, isByCode: boolean): FingerprintCard {
  if (status === 'match') return { label: `✓ Same key you verified on ${formatItemDate(pin.verifiedAt)}` }
  if (isByCode) {
    return {
      label: '✓ Verified with their sharing code',
      note:
        status === 'changed'
          ? 'Their key changed, and the code they sent matches the new one.'
          : "Orvane Tavra remembers this key, so you won't need to check again.",
    }
  }
  return {
    label: status === 'changed' ? 'New sharing-key fingerprint' : 'Sharing-key fingerprint',
    hint: 'Quicker: ask them for their sharing code (Settings → Account) and paste it above instead.',
  }
}
