/*
 * Draws the security card of one login: a button for each row from `securityRows`, then a fixed
 * section for this device. `usePasswordState` compares the password with the other items, and its
 * result goes into `securityRows` together with the payload. The states of the rows then pick
 * their marks and the tag in the header.
 */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { Icon } from '../../../ui/Icon.tsx'
import { securityRows } from './security-rows.ts'
import { deviceLabel } from './this-device.ts'
import { usePasswordState } from './use-password-state.ts'

/**
 * The marks are hidden from screen readers, so a button's name begins with the row's title.
 */
const MARKS = {
  good: ['✓', 'tag tag-ok'],
  warn: ['!', 'tag tag-warn'],
  idle: ['–', 'tag'],
} as const

interface ItemSecurityPanelProps {
  items: DecryptedItem[]
  /** The open login. */
  item: DecryptedItem
  /** False while the person may have no working Recovery Key. */
  isRecoveryKeyConfirmed?: boolean
  onOpen: () => void
  onOpenTotp: () => void
}

/** How safe the open login is. Each login gets a card of its own, so that none shows the last one's results. */
export function ItemSecurityPanel(props: ItemSecurityPanelProps) {
  return <SecurityCard key={props.item.record.id} {...props} />
}

function SecurityCard({ items, item, isRecoveryKeyConfirmed, onOpen, onOpenTotp }: ItemSecurityPanelProps) {
  // An undefined `isRecoveryKeyConfirmed` falls back to true in `securityRows`, so only an
  // explicit false warns.
  const rows = securityRows(item.payload, usePasswordState(items, item), isRecoveryKeyConfirmed)
  // Idle rows don't count: the breach row is always idle and would otherwise keep the tag at
  // "Check".
  const needsCheck = rows.some(({ state }) => state === 'warn')
  return (
    <aside className="card card-lines" aria-label="Security">
      <header className="line">
        <h2>Security</h2>
        <span className={needsCheck ? 'tag tag-warn' : 'tag tag-ok'}>{needsCheck ? 'Check' : 'All good'}</span>
      </header>
      {rows.map(({ subject, state, title, detail }) => {
        const [mark, look] = MARKS[state]
        // Only a missing code leads to its setup. With a code in place, the row opens the same
        // place as the others.
        const opensSetup = subject === 'one-time code' && state === 'warn'
        return (
          <button key={subject} type="button" className="line" onClick={opensSetup ? onOpenTotp : onOpen}>
            <span className={look} aria-hidden="true">
              {mark}
            </span>
            <span>
              <b>{title}</b>
              <br />
              <span className="note">{detail}</span>
            </span>
            <Icon name="more" />
          </button>
        )
      })}
      <section className="line">
        <div>
          <h3>Connected devices</h3>
          <p>This device</p>
          <p className="note">{deviceLabel()}</p>
        </div>
        <span className="tag tag-ok">Active now</span>
      </section>
    </aside>
  )
}
