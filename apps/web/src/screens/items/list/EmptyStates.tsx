/** What an empty list shows, with a way to add the first item. */
import { Orb } from '@orvane-tavra/tavra-ui'
import { ITEM_TYPES, type ItemType } from '@orvane-tavra/web-core'
import type { ReactNode } from 'react'
import { type NewItemType, PANELS } from '../../../lib/places.ts'
import { Icon } from '../../../ui/Icon.tsx'
import '../items.css'

/**
 * The panel is always the one for a new item; the second argument says what kind of item it starts
 * with.
 */
type OnCreate = (panel: typeof PANELS.newItem, type: NewItemType) => void

/**
 * Takes its words from `ITEM_TYPES`, in lower case because they stand inside sentences. `ItemList`
 * shows it only for a list filtered by type and without a search, since a search that finds
 * nothing doesn't mean that there are no items.
 */
export function TypeEmptyState({ type, onCreate }: { type: ItemType; onCreate: OnCreate }) {
  const label = ITEM_TYPES[type].label.toLowerCase()
  return (
    <div className="empty">
      <h2>No {ITEM_TYPES[type].plural.toLowerCase()} yet</h2>
      <p className="quiet">Add your first {label}.</p>
      <button type="button" className="button button-main" onClick={() => onCreate(PANELS.newItem, type)}>
        New {label}
      </button>
    </div>
  )
}

/**
 * One-time codes are a flag of the list's filter, apart from its type, so the texts are written
 * out here and the kind is passed as a fixed value.
 */
export function CodesEmptyState({ onCreate }: { onCreate: OnCreate }) {
  return (
    <div className="empty">
      <h2>No one-time codes yet</h2>
      <p className="quiet">Add the 6-digit code a site asks for after your password.</p>
      <button type="button" className="button button-main" onClick={() => onCreate(PANELS.newItem, 'one_time_code')}>
        Add a one-time code
      </button>
    </div>
  )
}

const ENCRYPTED = 'End-to-end encrypted on this device'
/**
 * Each text is also the React key of its line, so none may occur twice in a list.
 */
const PROMISES = [ENCRYPTED, 'Works in your browser and on mobile', 'Share items safely with people you trust']

/**
 * A vault on one computer can't promise use on mobile or sharing, so only the encryption line is
 * common to both lists.
 */
const LOCAL_PROMISES = [ENCRYPTED, 'Stays on this computer only', 'Works without the internet']

/**
 * The chips appear in this order. A type added elsewhere gets no chip until it is listed here.
 */
const FIRST_TYPES: readonly ItemType[] = ['login', 'secure_note', 'card', 'identity']

interface EmptyVaultProps {
  /** The vault is on this computer alone. */
  isLocal?: boolean
  /** Called without a type when the person hasn't picked one. */
  onCreate: (type?: ItemType) => void
  /**
   * Without it, both the import button and `providers` are left out.
   */
  onImport?: () => void
  /** The password managers to import from. Shown only with `onImport`. */
  providers?: ReactNode
}

/**
 * Offers a main button that leaves the type open, a chip for each common type and, where possible,
 * an import. The main button wraps `onCreate` in a function of its own, because passed directly it
 * would get the click event as its type.
 */
export function EmptyVault({ isLocal = false, onCreate, onImport, providers }: EmptyVaultProps) {
  return (
    <section className="empty empty-vault">
      <Orb size={64} label="" />
      <h1>Your vault is empty</h1>
      <p className="quiet">
        Add a login, note, card or identity. Everything is encrypted on this device before it syncs.
      </p>
      <ul>
        {(isLocal ? LOCAL_PROMISES : PROMISES).map((promise) => (
          <li key={promise}>
            <Icon name="tick" />
            {promise}
          </li>
        ))}
      </ul>
      {onImport && providers}
      <div className="actions">
        <button type="button" className="button button-main" onClick={() => onCreate()}>
          <span aria-hidden="true">+</span> Add an item
        </button>
        {onImport && (
          <button type="button" className="button" onClick={onImport}>
            Import from another password manager
          </button>
        )}
      </div>
      <div className="chips">
        {FIRST_TYPES.map((type) => (
          <button
            key={type}
            type="button"
            className="chip"
            aria-label={`Add ${ITEM_TYPES[type].label.toLowerCase()}`}
            onClick={() => onCreate(type)}
          >
            {ITEM_TYPES[type].label}
          </button>
        ))}
      </div>
    </section>
  )
}
