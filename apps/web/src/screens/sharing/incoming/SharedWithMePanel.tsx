/*
 * Shows what others have shared with the person, lets them accept or decline it, and draws what
 * was opened below the list. The outer component mounts the inner one only when the person's own
 * key id is known, so nothing is listed before that. The hook owns the list, the titles and the
 * decisions; a row only reports clicks and gets the new decision back through its props. An
 * accepted share stays in the list and also gets a card.
 */
import { drawnName } from '@orvane-tavra/web-core'
import { sharingFingerprint } from '@orvane-tavra/web-core/sharing'
import type { IncomingShare } from '../../../lib/sharing-views.ts'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { useLongList } from '../../../ui/use-long-list.tsx'
import { OpenedShareCard } from './OpenedShareCard.tsx'
import { type Decision, type IncomingSharesActions, useIncomingShares } from './use-incoming-shares.ts'
import '../sharing.css'

interface SharedWithMePanelProps extends IncomingSharesActions {
  /** The id of the person's own sharing key. It is known soon after the unlock. */
  ownKeyId?: string
}

/**
 * An empty id counts as missing. The check is kept out of the component with the hooks, whose
 * order must not depend on it. If the id went away, the inner component would unmount and its
 * decisions would be lost.
 */
export function SharedWithMePanel({ ownKeyId, ...actions }: SharedWithMePanelProps) {
  if (!ownKeyId) {
    return (
      <div role="status">
        <h1>Preparing secure sharing identity…</h1>
      </div>
    )
  }
  return <IncomingShares ownKeyId={ownKeyId} {...actions} />
}

function IncomingShares({ ownKeyId, ...actions }: SharedWithMePanelProps & { ownKeyId: string }) {
  // Until a first listing has come, rows is undefined, and neither the list nor the text for an
  // empty one is drawn. An empty list with a problem shows the problem alone, as it doesn't prove
  // that nothing is shared.
  const { rows, problem, accept, decline } = useIncomingShares(actions)
  // This shortens the list only. The cards of accepted shares are drawn from all rows.
  const { shown, showMore } = useLongList(rows ?? [])
  // The section looks after the focus because a row disables its buttons while opening and then
  // replaces them with a status.
  return (
    <section className="stack sharing" {...useKeptFocus<HTMLElement>()}>
      <div className="group">
        <header>
          <h1>Shared with me</h1>
          <p className="quiet">Check the sender's fingerprint with them before accepting.</p>
        </header>
        {problem && (
          <p className="error" role="alert">
            {problem}
          </p>
        )}
        {rows?.length === 0 && !problem && (
          <div className="card">
            <p>Nothing has been shared with you yet.</p>
            <p className="quiet">To share an item of yours, open it and choose Share.</p>
          </div>
        )}
        {rows && rows.length > 0 && (
          <ul className="card card-lines">
            {shown.map(({ share, title, decision }) => (
              <IncomingShareRow
                key={`${share.type}:${share.id}`}
                share={share}
                name={drawnName(title ?? '') || share.id}
                decision={decision}
                onAccept={() => accept(share)}
                onDecline={() => decline(share)}
              />
            ))}
          </ul>
        )}
        {showMore}
        <p className="note">
          Your own fingerprint, if somebody asks for it:{' '}
          <code className="fingerprint">{sharingFingerprint(ownKeyId)}</code>
        </p>
      </div>
      {rows?.map(
        ({ share, decision }) =>
          decision?.status === 'Accepted' && <OpenedShareCard key={`${share.type}:${share.id}`} {...decision.opened} />,
      )}
    </section>
  )
}

interface IncomingShareRowProps {
  share: IncomingShare
  /**
   * The title as it can be drawn, or the share's id when there is none. It also goes into the
   * names of both buttons.
   */
  name: string
  /**
   * Missing until the person decides, and again after an opening that failed.
   */
  decision?: Decision
  onAccept: () => void
  onDecline: () => void
}

/**
 * A row has three looks: two buttons, the same buttons disabled while the share opens, and a
 * status once it is accepted or declined. The disabled fieldset keeps a second click from opening
 * the share twice.
 */
function IncomingShareRow({ share, name, decision, onAccept, onDecline }: IncomingShareRowProps) {
  const isOpening = decision?.status === 'opening'
  return (
    <li className="line">
      <div className="sender">
        <b className="one-line">{name}</b>
        <p className="note">
          {share.type === 'vault' ? 'Vault from' : 'From'} {share.ownerUserId}
        </p>
        <code className="fingerprint">{sharingFingerprint(share.signerKeyId)}</code>
      </div>
      {decision && !isOpening ? (
        <span className="tag" role="status">
          {decision.status}
        </span>
      ) : (
        <fieldset className="actions" disabled={isOpening}>
          <button type="button" className="button" aria-label={`Decline ${name}`} onClick={onDecline}>
            Decline
          </button>
          <button type="button" className="button" aria-label={`Accept ${name}`} onClick={onAccept}>
            {isOpening ? 'Opening…' : 'Accept'}
          </button>
        </fieldset>
      )}
    </li>
  )
}
