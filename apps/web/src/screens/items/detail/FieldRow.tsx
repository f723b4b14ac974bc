/*
 * Draws one labelled value as a term and its description, with the buttons to reveal and copy it.
 * FieldRow holds the revealed state and picks either the mask or FieldValue, which makes a link or
 * plain text. Grouping changes only what is drawn, while the copy button hands over `value`
 * untouched. An empty value gets neither button, and a link that isn't secret gets no copy button.
 */
import { addressesIn } from '@orvane-tavra/web-core'
import { type ReactNode, useState } from 'react'
import { groupCardNumber } from '../../../lib/item-texts.ts'
import { LongText } from '../../../ui/LongText.tsx'
import { CopyButton } from './CopyButton.tsx'

interface FieldRowProps {
  label: string
  value: string
  /** Masked until the person asks to see it. */
  secret?: boolean
  mono?: boolean
  link?: boolean
  /** A card's number, shown in groups as it is printed on the card. */
  grouped?: boolean
  warning?: string
  meta?: string
  onCopy: (value: string, label: string) => void
  /** More buttons for the value. */
  children?: ReactNode
}

/** One value of an item. It is copied as it is, however it is shown. */
export function FieldRow(props: FieldRowProps) {
  const { label, value, secret, mono, link, grouped, warning, meta, onCopy, children } = props
  const [isRevealed, setIsRevealed] = useState(false)
  return (
    <div className="fact">
      <dt>{label}</dt>
      <dd>
        <div className="fact-value">
          {secret && !isRevealed ? (
            <span className="masked">{maskOf(value)}</span>
          ) : (
            <FieldValue value={grouped ? groupCardNumber(value) : value} mono={mono || secret} link={link} />
          )}
          {warning && <span className="tag tag-warn">{warning}</span>}
          {meta && <span className="note">{meta}</span>}
          {children}
        </div>
        {value && secret && (
          <button
            type="button"
            className="button button-quiet"
            aria-pressed={isRevealed}
            aria-label={`${isRevealed ? 'Hide' : 'Show'} ${label.toLowerCase()}`}
            onClick={() => setIsRevealed(!isRevealed)}
          >
            {isRevealed ? 'Hide' : 'Show'}
          </button>
        )}
        {value && (secret || !link) && <CopyButton what={label.toLowerCase()} onCopy={() => onCopy(value, label)} />}
      </dd>
    </div>
  )
}

function FieldValue({ value, mono, link }: { value: string; mono?: boolean; link?: boolean }) {
  // Without `link` nothing is searched for addresses. URL.parse returns null where the constructor
  // would throw, so `github.com` without a scheme ends up as plain text below.
  const [address, ...others] = addressesIn(link ? value : '')
  const site = URL.parse(address)
  // Saved text may hold any scheme, and a `javascript:` link would run in this page, so only web
  // addresses become links.
  if (site?.protocol === 'https:' || site?.protocol === 'http:') {
    return (
      <>
        <a href={site.href} target="_blank" rel="noopener noreferrer">
          {address}
        </a>
        {others.length > 0 && (
          <span>
            <LongText text={others.join('\n')} />
          </span>
        )}
      </>
    )
  }
  const text = <LongText text={value} />
  return mono ? <code>{text}</code> : <span>{text}</span>
}

/** Tells little about the length of the secret. */
function maskOf(value: string): string {
  // Between 8 and 16 dots: a code of 3 digits gives 8, a number of 15 gives 15, a PIN of 40 gives
  // 16. An empty value stays empty.
  return value && '•'.repeat(Math.min(Math.max(value.length, 8), 16))
}
