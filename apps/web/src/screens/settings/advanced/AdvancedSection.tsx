/*
 * Lays out the advanced settings: agent limits, the server, the import and the deletion of the
 * vault. What is offered depends on the props that are given, so the same section serves the
 * desktop window and the browser, with or without accounts. Its single piece of state is whether
 * the delete dialog is open.
 */
import type { ServerChoice } from '@orvane-tavra/desktop-bridge'
import { type ReactNode, useState } from 'react'
import { Icon } from '../../../ui/Icon.tsx'
import { DeleteVaultDialog } from './DeleteVaultDialog.tsx'
import { ServerCard } from './ServerCard.tsx'

export interface AdvancedSectionProps {
  /** The limits for all agents together. */
  agentLimits?: ReactNode
  /** `serverChoice` and `onChangeServer` are given only inside the desktop window. */
  serverChoice?: ServerChoice | null
  /**
   * Not enough by itself: the server card also needs a `serverChoice`, and stays away while that
   * is null.
   */
  onChangeServer?: (choice: ServerChoice) => Promise<unknown>
  /** Given only where the server has accounts. */
  onDeleteAccount?: (password: string) => Promise<unknown>
  onImport: () => void
}

export function AdvancedSection(props: AdvancedSectionProps) {
  const { agentLimits, serverChoice, onChangeServer, onDeleteAccount, onImport } = props
  // The button only opens the dialog, which receives `onDeleteAccount`, so a click here deletes
  // nothing yet. Without that handler the button is disabled and the dialog isn't drawn, whatever
  // this says.
  const [isDeleting, setDeleting] = useState(false)
  return (
    <>
      {agentLimits}
      {onChangeServer && serverChoice && <ServerCard choice={serverChoice} onChangeServer={onChangeServer} />}
      <div className="card card-lines">
        <button type="button" className="line" onClick={onImport}>
          <span>Import from another password manager</span>
          <Icon name="more" />
        </button>
      </div>
      <section className="group" aria-label="Danger zone">
        <h2>Danger zone</h2>
        <div className="banner banner-danger">
          <div>
            <b>Delete vault</b>
            <p>Deletes every item in your vault. You can’t undo this.</p>
            {!onDeleteAccount && (
              <p id="delete-unavailable">Deleting is only available when you're signed in to an account.</p>
            )}
          </div>
          <button
            type="button"
            className="button button-danger"
            disabled={!onDeleteAccount}
            aria-describedby={onDeleteAccount ? undefined : 'delete-unavailable'}
            onClick={() => setDeleting(true)}
          >
            Delete vault
          </button>
        </div>
      </section>
      {isDeleting && onDeleteAccount && (
        <DeleteVaultDialog onDeleteAccount={onDeleteAccount} onClose={() => setDeleting(false)} />
      )}
    </>
  )
}
