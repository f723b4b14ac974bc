import { drawnName, textOf } from '@orvane-tavra/web-core'
import { useKeptFocus } from '../../ui/use-kept-focus.ts'
import { useLongList } from '../../ui/use-long-list.tsx'

interface PasskeyListProps {
  passkeys: readonly unknown[]
  onRemove: (passkey: unknown) => void
  /** Asks the person before a passkey is removed: without it, they can't sign in to its website. */
  confirm?: (question: string) => boolean
}

const askBrowser = (question: string) => window.confirm(question)

/** The website passkeys of a login. Removing a passkey takes effect when the item is saved. */
export function PasskeyList({ passkeys, onRemove, confirm = askBrowser }: PasskeyListProps) {
  const { shown, showMore } = useLongList(passkeys)
  return (
    <div className="field" {...useKeptFocus<HTMLDivElement>()}>
      <span className="label">Passkeys</span>
      <ul className="card card-lines">
        {shown.map((passkey, index) => {
          const { userName, rpId } = readPasskey(passkey)
          const question = `Remove this passkey? You won't be able to sign in to ${rpId} with it any more.`
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: the rows keep no state, and two passkeys may have the same id
            <li key={index} className="line">
              <div>
                <b>{userName || 'Account'}</b>
                <p className="note">{rpId}</p>
              </div>
              <button type="button" className="button" onClick={() => confirm(question) && onRemove(passkey)}>
                Remove
              </button>
            </li>
          )
        })}
      </ul>
      {showMore}
    </div>
  )
}

/** Other clients write passkeys too, so each part may be anything and is read as text. */
function readPasskey(passkey: unknown) {
  const { userName, rpId } = Object(passkey) as Record<string, unknown>
  return { userName: drawnName(textOf(userName)), rpId: drawnName(textOf(rpId)) }
}
