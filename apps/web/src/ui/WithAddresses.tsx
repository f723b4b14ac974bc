import { Fragment } from 'react'

/** A text with hosts and paths in it. These are long, and go on in the next line only after a dot or a slash. */
export function WithAddresses({ text }: { text: string }) {
  return text.split(/(?<=[./])(?=\S)/).map((part, place) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the parts of one text never change places
    <Fragment key={place}>
      {place > 0 && <wbr />}
      {part}
    </Fragment>
  ))
}
