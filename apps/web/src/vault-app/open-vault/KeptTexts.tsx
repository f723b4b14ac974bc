/*
 * Shows a banner for each text that was typed but not saved, and leads back into the editor or,
 * after a question, throws the text away. The list comes from the state, so a banner stands for as
 * long as its entry does.
 */
import { useState } from 'react'
import { timeAgo } from '../../lib/item-texts.ts'
import { inQuotes } from '../../lib/plain-text.ts'
import { LeaveQuestion } from '../../ui/LeaveQuestion.tsx'
import type { App } from '../app.ts'
import { continueText, discardText, openTextId } from '../items/kept-text.ts'
import type { OpenVault } from '../state.ts'

type KeptText = OpenVault['keptTexts'][number]

/** Offers what was typed before the vault was locked and never saved. */
export function KeptTexts({ app, open }: { app: App; open: OpenVault }) {
  // The text in the open editor is left out, since its banner would offer to continue what is
  // already on the screen.
  return open.keptTexts
    .filter(({ id }) => id !== openTextId(open))
    .map((text) => <KeptTextBanner key={text.id} app={app} text={text} />)
}

function KeptTextBanner({ app, text }: { app: App; text: KeptText }) {
  // Each banner asks for itself, and the key by id keeps the question with its text when the list
  // changes.
  const [asks, setAsks] = useState(false)
  const { id, title, isNew, typedAt } = text
  // A new text without a title reads "You haven't saved a new item yet."
  const name = title ? inQuotes(title) : 'a new item'
  return (
    <div className="banner banner-warn" role="status">
      <p>
        <b>{isNew ? `You haven't saved ${name} yet.` : `Your changes to ${name} aren't saved yet.`}</b> What you typed{' '}
        {timeAgo(typedAt)} is still on this device.
      </p>
      <div className="actions">
        <button type="button" className="button" onClick={() => continueText(app, id)}>
          Continue editing
        </button>
        <button type="button" className="button button-quiet" onClick={() => setAsks(true)}>
          Discard
        </button>
      </div>
      {asks && (
        <LeaveQuestion
          title="Discard what you typed?"
          description={`What you typed in ${name} will be lost, and with it any password that you made there.`}
          stay="Keep it"
          leave="Discard"
          onStay={() => setAsks(false)}
          onLeave={() => discardText(app, id)}
        />
      )}
    </div>
  )
}
