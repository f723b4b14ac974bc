/** What opens beside the entries of the dock. A row closes its flyout, except the one that unfolds the collections. */
import type { ReactNode } from 'react'
import { writeStored } from '../../../lib/browser-storage.ts'
import { ALL_ITEMS, type ListFilter, PANELS } from '../../../lib/places.ts'
import type { FlyoutProps } from './Dock.tsx'

// biome-ignore format: a table reads by its columns
const FILTER_ROWS: readonly [label: string, filter: ListFilter][] = [
  ['All items',      ALL_ITEMS],
  ['Logins',         { ...ALL_ITEMS, type: 'login' }],
  ['Secure notes',   { ...ALL_ITEMS, type: 'secure_note' }],
  ['Credit cards',   { ...ALL_ITEMS, type: 'card' }],
  ['Identities',     { ...ALL_ITEMS, type: 'identity' }],
  ['One-time codes', { ...ALL_ITEMS, codes: true }],
  ['Trash',          { ...ALL_ITEMS, trash: true }],
]

/**
 * A filter may leave out `codes` and `trash`, so the negations make a missing flag equal to
 * `false`: `!undefined === !false`. `type` and `collection` are compared strictly, so there `null`
 * and `undefined` would count as different.
 */
function isSameFilter(a: ListFilter, b: ListFilter) {
  return a.type === b.type && a.collection === b.collection && !a.codes === !b.codes && !a.trash === !b.trash
}

/**
 * A row's label is also its key in `counts`, so a label that is renamed here alone shows 0.
 * Choosing a collection replaces the whole filter: `type` becomes `null` and both flags are left
 * out, so it doesn't narrow the row chosen before.
 */
export function ItemsFlyout(props: FlyoutProps) {
  const { counts, filter, collections, collectionsOpen, onToggleCollections, onFilter, choose } = props
  return (
    <Flyout label="Item types">
      <h3>Items</h3>
      {FILTER_ROWS.map(([label, rowFilter]) => (
        <Row
          key={label}
          count={counts[label] ?? 0}
          isCurrent={isSameFilter(rowFilter, filter)}
          onChoose={() => choose(() => onFilter(rowFilter))}
        >
          {label}
        </Row>
      ))}
      <button type="button" className="menu-row" aria-expanded={collectionsOpen} onClick={onToggleCollections}>
        Collections
        <span aria-hidden="true">{collectionsOpen ? '−' : '+'}</span>
      </button>
      {collectionsOpen &&
        collections.map(({ name, count }) => (
          <Row
            key={name}
            name={`${name} collection`}
            count={count}
            isCurrent={filter.collection === name}
            onChoose={() => choose(() => onFilter({ type: null, collection: name }))}
          >
            {name}
          </Row>
        ))}
    </Flyout>
  )
}

export function AgentsFlyout({ approvals, onOpen, choose }: FlyoutProps) {
  /** The agents screen reads the tab when it opens, and listens while it is open. */
  function openTab(tab: 'access' | 'approvals') {
    // Stored before `onOpen`, because a screen that reads the tab as it opens would otherwise find
    // the former one.
    writeStored('session', 'ot.agents.tab', tab)
    onOpen(PANELS.agents)
    // Opening a screen that is already open doesn't make it read the stored tab again, so the
    // event carries the new one.
    window.dispatchEvent(new CustomEvent('ot:agents-tab', { detail: tab }))
  }
  return (
    <Flyout label="Agents sections">
      <Row onChoose={() => choose(() => openTab('access'))}>Agent list</Row>
      <Row count={approvals || undefined} onChoose={() => choose(() => openTab('approvals'))}>
        Approvals
      </Row>
    </Flyout>
  )
}

/**
 * The dock runs `onShare` first and closes the flyout afterwards, which moves a focus still on the
 * row to the entry's button.
 */
export function VaultsFlyout({ onShare, choose }: FlyoutProps) {
  return (
    <Flyout label="Vault actions">
      <Row onChoose={() => choose(onShare)}>Share vault</Row>
    </Flyout>
  )
}

export function SharingFlyout({ shares, onOpen, choose }: FlyoutProps) {
  return (
    <Flyout label="Sharing sections">
      <Row count={shares || undefined} onChoose={() => choose(() => onOpen(PANELS.shared))}>
        Shared with me
      </Row>
    </Flyout>
  )
}

/**
 * A `fieldset` is a group to screen readers, and the label gives that group its name.
 */
function Flyout({ label, children }: { label: string; children: ReactNode }) {
  return (
    <fieldset className="menu" aria-label={label}>
      {children}
    </fieldset>
  )
}

interface RowProps {
  /** What a screen reader says, where the label alone would say too little. */
  name?: string
  /**
   * 0 is drawn as a number, while `undefined` leaves the tag out. The item rows pass 0 on;
   * approvals and shares turn it into `undefined` with `||`, so their rows stay but show no
   * number.
   */
  count?: number
  isCurrent?: boolean
  onChoose: () => void
  children: string
}

/**
 * A given `name` replaces the whole content as the accessible name, the count included. Without
 * one, the label and the count are read together.
 */
function Row({ name, count, isCurrent, onChoose, children }: RowProps) {
  return (
    <button
      type="button"
      className="menu-row"
      aria-label={name}
      aria-current={isCurrent || undefined}
      onClick={onChoose}
    >
      {children} {count !== undefined && <span className="tag">{count}</span>}
    </button>
  )
}
