/*
 * Shows what the check of a recipient's key has found: saved keys that can't be read, a code that
 * doesn't match, a key that has changed, and the fingerprint to be confirmed. The findings arrive
 * ready-made in check, and each panel depends on its own part of them, so several can be on screen
 * together. The tick and the acknowledgement are reported to the caller, which holds both and
 * passes them back in.
 */
import { sharingFingerprint } from '@orvane-tavra/web-core/sharing'
import { formatItemDate } from '../../../lib/item-texts.ts'
import type { Recipient } from '../../../lib/sharing-views.ts'
import type { FingerprintCard, RecipientCheck } from './check-recipient.ts'

interface RecipientPanelsProps {
  recipient: Recipient
  check: RecipientCheck
  /**
   * False adds the message that sharing is paused. It doesn't hide the fingerprint, which depends
   * on whether the check returned a card.
   */
  arePinsReadable: boolean
  isConfirmed: boolean
  /**
   * Once true, the button in the warning disappears, but the warning stays with both fingerprints,
   * so the old and the new key can still be compared.
   */
  isAcknowledged: boolean
  onConfirm: (isConfirmed: boolean) => void
  onAcknowledge: () => void
}

/** What is known about the recipient's key, good or bad. */
export function RecipientPanels(props: RecipientPanelsProps) {
  const { recipient, check, arePinsReadable, isConfirmed, isAcknowledged, onConfirm, onAcknowledge } = props
  // This fingerprint belongs to the key that was just looked up. The one of the replaced key is
  // worked out from the keyId in its pin.
  const { identity, fingerprint } = recipient
  // A null or missing replacedPin or card leaves its panel out.
  const { isCodeWrong, replacedPin, card } = check
  return (
    <>
      {!arePinsReadable && (
        <p className="error" role="alert">
          Your saved sharing keys can't be read, so sharing is paused. Reload and try again.
        </p>
      )}
      {isCodeWrong && (
        <div className="banner banner-danger" role="alert">
          <div>
            <b>This sharing code doesn't match {identity.userId}'s key</b>
            <p>
              Orvane Tavra was given a different key from the one in the code they sent you. Nothing has been shared.
              Check the code with them; if it's right, someone may be intercepting the share.
            </p>
          </div>
        </div>
      )}
      {replacedPin && (
        <div className="banner banner-warn" role="alert">
          <div>
            <b>{identity.userId}'s sharing key has changed</b>
            <p>
              It no longer matches the key you verified on {formatItemDate(replacedPin.verifiedAt)}. That happens if
              they reset Orvane Tavra, but it's also what an intercepted share looks like. Nothing has been shared.
            </p>
            <dl>
              <dt className="note">Verified</dt>
              <dd>
                <code className="fingerprint">{sharingFingerprint(replacedPin.keyId)}</code>
              </dd>
              <dt className="note">Now</dt>
              <dd>
                <code className="fingerprint">{fingerprint}</code>
              </dd>
            </dl>
          </div>
          {!isAcknowledged && (
            <button type="button" className="button" onClick={onAcknowledge}>
              I'll check the new key with them
            </button>
          )}
        </div>
      )}
      {card && (
        <Fingerprint
          {...card}
          userId={identity.userId}
          fingerprint={fingerprint}
          isConfirmed={isConfirmed}
          onConfirm={onConfirm}
        />
      )}
    </>
  )
}

/**
 * The inherited fields are the texts that the check chose for the card, spread in by
 * RecipientPanels. Whose key it is and the state of the tick are added here.
 */
interface FingerprintProps extends FingerprintCard {
  userId: string
  fingerprint: string
  isConfirmed: boolean
  onConfirm: (isConfirmed: boolean) => void
}

/**
 * Note and hint are left out when empty. The region is named after the user ID, so a screen reader
 * says whose key is being confirmed.
 */
function Fingerprint({ userId, label, fingerprint, note, hint, isConfirmed, onConfirm }: FingerprintProps) {
  return (
    <section className="well" aria-label={`Key of ${userId}`}>
      <b>{userId}</b>
      <p className="note">{label}</p>
      <code className="fingerprint">{fingerprint}</code>
      {note && <p className="note">{note}</p>}
      <label className="option">
        <input type="checkbox" checked={isConfirmed} onChange={(event) => onConfirm(event.target.checked)} />
        I've confirmed this fingerprint with them
      </label>
      {hint && <p className="note">{hint}</p>}
    </section>
  )
}
