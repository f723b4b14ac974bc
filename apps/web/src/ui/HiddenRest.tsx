import { useState } from 'react'
import './hidden-rest.css'

/** More than people write into a field, and still quick to draw, whatever it is. */
const SHOWN_AT_ONCE = /^.{0,10000}/su
/** Marks piled up on one letter. */
const HIGH_PILE = /[\p{M}\p{Cf}\p{EMod}]{40}/u

/**
 * The beginning of a text that may be too much for a field. The rest stays as it is while people change what they see, until
 * they delete it.
 */
export function useBeginning(value: string, onType: (text: string) => void) {
  const [last, setLast] = useState({ value, rest: restOf(value) })
  // A text that wasn't typed here, such as a generated password, is looked at anew.
  const rest = last.value === value ? last.rest : restOf(value)
  const shown = value.slice(0, value.length - rest.length)

  function change(text: string, newRest: string) {
    setLast({ value: text + newRest, rest: newRest })
    if (text + newRest !== value) onType(text + newRest)
  }
  return {
    value: shown,
    rest,
    onType: (text: string) => change(text, rest),
    onShowMore: () => change(shown + beginningOf(rest), rest.slice(beginningOf(rest).length)),
    onDeleteRest: () => change(shown, ''),
  }
}

const beginningOf = (text: string) => SHOWN_AT_ONCE.exec(text)![0]

function restOf(value: string): string {
  const beginning = beginningOf(value)
  const pile = beginning.search(HIGH_PILE)
  return value.slice(pile < 0 ? beginning.length : pile)
}

/** Says under a field that it shows only the beginning of its text. */
export function HiddenRest({
  rest,
  onShowMore,
  onDeleteRest,
}: Omit<ReturnType<typeof useBeginning>, 'value' | 'onType'>) {
  if (!rest) return null
  return (
    <div className="actions hidden-rest">
      <span className="note">{rest.length.toLocaleString()} more characters aren't shown.</span>
      <button type="button" className="button button-quiet" onClick={onShowMore}>
        Show more
      </button>
      <button type="button" className="button button-quiet" onClick={onDeleteRest}>
        Delete them
      </button>
    </div>
  )
}
