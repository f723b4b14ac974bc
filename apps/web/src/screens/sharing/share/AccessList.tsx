/*
 * Renders who can open the shared vault or item, with a button to take that access back. It keeps
 * no state of its own: the list and the running change come in as props, and a click hands the
 * user ID to onRevoke. While a change runs, the buttons in all rows are disabled, and the rows of
 * those who are leaving show its progress in place of their share.
 */
import { useId } from 'react'
import type { Access } from '../../../lib/sharing-views.ts'
import type { Change } from './use-sharing.ts'

interface AccessListProps {
  /**
   * Null shows neither a count nor a list, whereas an empty array shows a count of 0 and no list.
   */
  people: Access[] | null
  problem: string
  change: Change | null
  onRevoke: (userId: string) => void
}

export function AccessList({ people, problem, change, onRevoke }: AccessListProps) {
  return (
    <section className="group">
      <h3>People with access {people && <span className="tag">{people.length}</span>}</h3>
      {problem && (
        <p className="error" role="alert">
          {problem}
        </p>
      )}
      {people && people.length > 1 && <p className="note">A person's sharing code ends with their user ID.</p>}
      {people && people.length > 0 && (
        <ul className="access-list">
          {people.map((person) => (
            <PersonWithAccess key={person.userId} {...person} change={change} onRevoke={onRevoke} />
          ))}
        </ul>
      )}
    </section>
  )
}

type PersonProps = Access & Pick<AccessListProps, 'change' | 'onRevoke'>

/**
 * A generation of null leaves the button out: such a person has no share of their own here that
 * could be revoked.
 */
function PersonWithAccess({ userId, generation, hasVault, change, onRevoke }: PersonProps) {
  // The button reads the same in each row, so it points to the user ID to tell a screen reader
  // whose access it means.
  const id = useId()
  const share = hasVault ? 'Has the whole vault' : `Generation ${generation}`
  // Undefined while no change runs, which counts as not leaving.
  const isLeaving = change?.leaving.includes(userId)
  return (
    <li className="line">
      <div className="who">
        <span className="tile tile-letter tile-small" aria-hidden="true">
          {userId[0]?.toUpperCase() ?? '?'}
        </span>
        <div>
          <b id={id}>{userId}</b>
          <p className="note">{(isLeaving && change?.progress) || `${share} · read only`}</p>
        </div>
      </div>
      {generation !== null && (
        <button
          type="button"
          className="button"
          aria-describedby={id}
          disabled={change !== null}
          onClick={() => onRevoke(userId)}
        >
          {isLeaving ? 'Rotating…' : 'Revoke'}
        </button>
      )}
    </li>
  )
}
