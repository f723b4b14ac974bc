/*
 * Puts together the dialog in which a vault or an item is shared and access is revoked. useSharing
 * holds the state and runs the actions, while checkRecipient judges the key that was found against
 * the saved ones. Sharing opens up step by step: look somebody up, confirm the fingerprint,
 * confirm previous values if there are some, then send. Sharing and revoking report through the
 * same change, so a running one disables the Share button and the Revoke buttons in the list.
 */
import type { RecipientPins } from '@orvane-tavra/web-core'
import { nameOfTarget } from '../../../lib/sharing-views.ts'
import { ModalDialog } from '../../../ui/ModalDialog.tsx'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { AccessList } from './AccessList.tsx'
import { checkRecipient } from './check-recipient.ts'
import { PreviousSecrets } from './PreviousSecrets.tsx'
import { RecipientField } from './RecipientField.tsx'
import { RecipientPanels } from './RecipientPanels.tsx'
import { type SharingOptions, useSharing } from './use-sharing.ts'
import '../sharing.css'

interface ShareDialogProps extends SharingOptions {
  /** The sharing keys that the person has confirmed. Null when they can't be read. */
  recipientPins: RecipientPins | null
  /** The vault is on this computer alone. */
  isLocal?: boolean
}

/** Shares a vault or an item with somebody whose key was checked, and revokes that access. */
export function ShareDialog(props: ShareDialogProps) {
  const { target, recipientPins, isLocal = false, onClose } = props
  const { entry, access, secrets, change, problem, sharedWith, share, revoke } = useSharing(props)
  const { recipient, isConfirmed, isAcknowledged } = entry
  // Worked out on each render, so new pins or an acknowledgement take effect at once. Stays null
  // until a recipient was found.
  const check = recipient && checkRecipient(recipient, recipientPins, isAcknowledged)
  // The tick alone is not enough: the card must be on screen too, so a check that withholds it
  // also blocks sharing. A card implies a recipient, which is why the click below can rely on one.
  // Previous values must be confirmed, and no other change may be running.
  const canShare = isConfirmed && Boolean(check?.card) && secrets.areConfirmed && !change
  // A revocation names the people who leave and a share names nobody, so an empty list tells them
  // apart. Without this, a revocation would make the Share button read "Encrypting…".
  const isSharing = change !== null && change.leaving.length === 0

  return (
    <ModalDialog
      title={target.type === 'vault' ? 'Share vault' : `Share ${nameOfTarget(target)}`}
      description={`The ${target.type} is encrypted to the recipient's key. Confirm their fingerprint with them in person or on a call.`}
      closeLabel="Close share dialog"
      closeOnBackdrop
      onClose={onClose}
    >
      <div className="form sharing" {...useKeptFocus<HTMLDivElement>()}>
        <RecipientField {...entry} isLocal={isLocal} />
        {recipient && check && (
          <RecipientPanels
            recipient={recipient}
            check={check}
            arePinsReadable={recipientPins !== null}
            isConfirmed={isConfirmed}
            isAcknowledged={isAcknowledged}
            onConfirm={entry.confirm}
            onAcknowledge={entry.acknowledge}
          />
        )}
        {check?.card && secrets.itemsToConfirm.length > 0 && (
          <PreviousSecrets
            isVault={target.type === 'vault'}
            items={secrets.itemsToConfirm}
            isConfirmed={secrets.areConfirmed}
            progress={isSharing ? change.progress : ''}
            onConfirm={secrets.confirm}
          />
        )}
        {problem && (
          <div className="banner banner-danger" role="alert">
            <p>{problem.text}</p>
            {problem.together && (
              <button type="button" className="button" onClick={() => revoke(problem.together!)}>
                Revoke together
              </button>
            )}
          </div>
        )}
        <div className="actions">
          <button type="button" className="button" aria-label="Cancel sharing" onClick={onClose}>
            Cancel
          </button>
          <button
            type="button"
            className="button"
            aria-label="Send encrypted share"
            disabled={!canShare}
            onClick={() => share(recipient!)}
          >
            {isSharing ? 'Encrypting…' : 'Share'}
          </button>
        </div>
        {sharedWith.length > 0 && <p className="note">Shared with: {sharedWith.join(', ')}</p>}
        <AccessList {...access} change={change} onRevoke={(userId) => revoke([userId])} />
      </div>
    </ModalDialog>
  )
}
