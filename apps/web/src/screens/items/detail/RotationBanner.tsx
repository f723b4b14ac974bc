/*
 * Warns about an item whose rotation is needed and draws nothing for any other. The item's type
 * and its rotation link decide which ways out are offered; entering a new value by hand is always
 * one of them.
 */
import {
  drawnText,
  type ItemPayload,
  itemTypeOf,
  listOf,
  type NeededRotation,
  rotationLink,
  textOf,
} from '@orvane-tavra/web-core'

interface RotationBannerProps {
  payload: ItemPayload
  onRotate: () => void
  onEdit: () => void
}

/** Says that an agent had the item's secret, and links to where the person can replace it. */
export function RotationBanner({ payload, onRotate, onEdit }: RotationBannerProps) {
  const { rotation } = payload
  // A payload without a rotation ends here too.
  if (rotation?.status !== 'needed') return null
  const type = itemTypeOf(payload)
  // The button names the link's host, so the person sees where it leads. `URL.parse` returns null
  // for a bad address instead of throwing.
  const link = rotationLink(payload)
  return (
    <section className="banner banner-warn" role="status">
      <div>
        <h3>Needs rotation</h3>
        <p>{rotationMessage(rotation)}</p>
        {type === 'api_secret' && !link && <p>Add the provider's key settings page in Edit for a direct link.</p>}
      </div>
      <div className="actions">
        {type === 'login' && (
          <button type="button" className="button" onClick={onRotate}>
            Generate new password
          </button>
        )}
        {link && (
          <a className="button" href={link} target="_blank" rel="noopener noreferrer">
            Change it at {URL.parse(link)?.hostname}
          </a>
        )}
        <button type="button" className="button" onClick={onEdit}>
          Enter new value
        </button>
      </div>
    </section>
  )
}

/**
 * Revealing outranks editing, whatever the order: operations of EDIT and REVEAL give "saw", EDIT
 * alone "set", and anything else, even an empty list, "used". Without a readable name, the agent
 * is unknown.
 */
function rotationMessage({ agents, operations }: NeededRotation): string {
  const done = listOf(operations)
  const verb = done.includes('REVEAL') ? 'saw' : done.includes('EDIT') ? 'set' : 'used'
  const who = drawnText(listOf(agents).map(textOf).join(', '), 500) || 'unknown agent'
  return `An agent ${verb} this value (${who}). Change it at the provider, then save the new value here.`
}
