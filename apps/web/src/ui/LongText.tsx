import { drawnText } from '@orvane-tavra/web-core'
import { useState } from 'react'

const SHOWN_AT_FIRST = 10_000
/** Each is short enough to be drawn whole. They end between words, or else between letters. */
const PIECES = /.{1,900}(?=\s|$)|.{1,900}(?!\p{M})/gsu

/** A text that people read in full, such as a note. Of a very long one, as much is drawn as they ask for. */
export function LongText({ text }: { text: string }) {
  const [length, setLength] = useState(SHOWN_AT_FIRST)
  const hidden = text.length - length
  return (
    <>
      {piecesOf(text, length)}
      {hidden > 0 && (
        <>
          <br />
          <button type="button" className="button" onClick={() => setLength(2 * length)}>
            Show more ({hidden.toLocaleString()} characters left)
          </button>
        </>
      )}
    </>
  )
}

/** Returns the beginning of a text to be drawn where there can be no button for more. */
export const piecesOf = (text: string, length = SHOWN_AT_FIRST) => drawnText(text, length).match(PIECES)
