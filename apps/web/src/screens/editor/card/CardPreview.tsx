/*
 * Draws a card from the payload being edited and keeps no state of its own. The number is grouped
 * first, and that grouped text goes both to the brand lookup and to the printed line. Title,
 * number, cardholder and expiry pass through one helper that shows a sample text while there is
 * nothing to print.
 */
import { cardBrand, drawnName, type ItemPayload, textOf } from '@orvane-tavra/web-core'
import { groupCardDigits } from './card-digits.ts'

interface CardPreviewProps {
  payload: ItemPayload
  isNumberShown: boolean
}

/** A drawing of the card that follows what is typed. */
export function CardPreview({ payload, isNumberShown }: CardPreviewProps) {
  // Masking comes after grouping and spares the blanks, so a hidden 4242424242424242 prints as
  // four groups of four dots.
  const number = groupCardDigits(textOf(payload.number))
  const brand = cardBrand(number)
  return (
    <section className="group" aria-label="Credit card preview">
      <h2>Preview</h2>
      <div className="card-preview">
        <div className="line">
          <b>
            <Printed text={textOf(payload.title)} placeholder="Card title" />
          </b>
          {brand !== 'Card' && <span>{brand}</span>}
        </div>
        <p className="card-preview-number">
          <Printed text={isNumberShown ? number : number.replace(/\S/g, '•')} placeholder="0000 0000 0000 0000" />
        </p>
        <div className="line">
          <span>
            <Printed text={textOf(payload.cardholder)} placeholder="Name on card" />
          </span>
          <span>
            Expires <Printed text={textOf(payload.expiry)} placeholder="MM/YY" />
          </span>
        </div>
      </div>
      <p className="note">Drawn from what you type here. The security code and PIN never show on it.</p>
    </section>
  )
}

function Printed({ text, placeholder }: { text: string; placeholder: string }) {
  // With || an empty string also gives way to the placeholder; ?? would let it through.
  return drawnName(text) || <span className="card-preview-empty">{placeholder}</span>
}
