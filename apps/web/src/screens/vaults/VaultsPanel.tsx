/*
 * Draws the list of vaults, each row with its name, its number of items and who else can open it.
 * The records first pass through the list function, which leaves some out and names the rest, so
 * heading, empty state and rows agree on what is listed. Each row then asks for its own access
 * text, while presses on a row go back to the caller.
 */
import { itemCount } from '@orvane-tavra/tavra-ui'
import type { DecryptedItem } from '@orvane-tavra/web-core'
import type { VaultRecord } from '@orvane-tavra/web-core/records'
import { useId } from 'react'
import type { OnListAccess } from '../sharing/share/use-access-list.ts'
import { VaultAccess } from './VaultAccess.tsx'
import { vaultList } from './vault-list.ts'

interface VaultsPanelProps {
  /**
   * Left out, either list counts as empty: no vaults gives "0 vaults" and the empty card, no items
   * gives a count of zero in each row.
   */
  vaults?: readonly VaultRecord[]
  items?: readonly DecryptedItem[]
  onListAccess: OnListAccess
  /**
   * Opening hands over the id alone, sharing the whole record.
   */
  onOpenVault: (vaultId: string) => void
  onShareVault: (vault: VaultRecord) => void
}

export function VaultsPanel(props: VaultsPanelProps) {
  const { vaults = [], items = [], onListAccess, onOpenVault, onShareVault } = props
  // Prefix for the ids that tie each Open button to its access text. The button's aria-label hides
  // its inner text from its name, so the description is how that text is read out.
  const id = useId()
  const listed = vaultList(vaults)
  return (
    <section className="group">
      <header className="line">
        <h1>Vault list</h1>
        <span className="note">
          {listed.length} {listed.length === 1 ? 'vault' : 'vaults'}
        </span>
      </header>
      {listed.length === 0 ? (
        <p className="card">No vaults are available from the current server.</p>
      ) : (
        <ul className="card card-lines">
          {listed.map(({ vault, name }) => (
            <li key={vault.id} className="line">
              <button
                type="button"
                className="row"
                aria-label={`Open ${name} vault`}
                aria-describedby={`${id}${vault.id}`}
                onClick={() => onOpenVault(vault.id)}
              >
                <span className="tile tile-letter tile-small" aria-hidden="true">
                  {name[0]}
                </span>
                <span className="row-text">
                  <b>{name}</b>
                  <small>{itemCount(items.filter(({ record }) => record.vaultId === vault.id).length)}</small>
                  <VaultAccess id={`${id}${vault.id}`} vault={vault} onListAccess={onListAccess} />
                </span>
              </button>
              <button
                type="button"
                className="button"
                aria-label={`Share ${name} vault`}
                onClick={() => onShareVault(vault)}
              >
                Share
              </button>
            </li>
          ))}
        </ul>
      )}
    </section>
  )
}
