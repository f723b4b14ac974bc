/*
 * Lists items under a heading, each with one line on what agents did with it and a button that
 * hands its id to the caller. It keeps no state of its own.
 */
import type { TouchedItem } from '@orvane-tavra/web-core'
import { useAgentName } from '../identities/AgentName.tsx'

interface RotationGroupProps {
  title: string
  /**
   * `itemId` is also the React key, so an item may appear only once in the list.
   */
  entries: readonly Pick<TouchedItem, 'itemId' | 'title' | 'operations' | 'agents'>[]
  /** Said when there are no entries. */
  empty: string
  onOpen: (itemId: string) => void
}

/** Items whose secret an agent had, with what it did with them. */
export function RotationGroup({ title, entries, empty, onOpen }: RotationGroupProps) {
  const nameOf = useAgentName()
  return (
    <section className="group">
      <h3>{title}</h3>
      {entries.length === 0 && <p className="note">{empty}</p>}
      {entries.map((entry) => (
        <div key={entry.itemId} className="line">
          <span className="row-text">
            <b>{entry.title}</b>
            <small>
              {whatHappened(entry.operations)} by {entry.agents.map(nameOf).join(', ') || 'agent'}
            </small>
          </span>
          <button
            type="button"
            className="button"
            aria-label={`Open ${entry.title}`}
            onClick={() => onOpen(entry.itemId)}
          >
            Open
          </button>
        </div>
      ))}
    </section>
  )
}

/** The gravest of what was done. */
function whatHappened(operations: readonly string[]): string {
  // The order of the checks is the ranking: "USE, REVEAL, EDIT" gives "saw" although EDIT is there
  // too. Without either, even for an empty list, it is "used".
  if (operations.includes('REVEAL')) return 'saw'
  return operations.includes('EDIT') ? 'changed' : 'used'
}
