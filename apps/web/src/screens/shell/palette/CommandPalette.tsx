/*
 * Draws a field over a list of results and hands the chosen one on. Typing changes the text, and
 * each render works the results out anew with paletteResults. Keyboard and pointer move the same
 * active row, and both end in choose. Because the DOM focus never leaves the field, the active row
 * is made known through ids built from one useId and the index of the row.
 */
import './palette.css'
import { BrandTile } from '@orvane-tavra/tavra-ui'
import { titleOf } from '@orvane-tavra/web-core'
import { type KeyboardEvent, useId, useRef, useState } from 'react'
import { itemSubtitle } from '../../../lib/item-texts.ts'
import { Icon } from '../../../ui/Icon.tsx'
import { ModalDialog } from '../../../ui/ModalDialog.tsx'
import { TextInput } from '../../../ui/TextInput.tsx'
import { isAction, type PaletteResult, type PaletteSources, paletteGlyph, paletteResults } from './palette-results.ts'

/**
 * The inherited items, search and actions are gathered as sources and passed on to paletteResults
 * as they are.
 */
export interface CommandPaletteProps extends PaletteSources {
  onOpenItem: (id: string) => void
  onClose: () => void
}

/** One field that finds an item or an action. The focus stays in it; the arrow keys move the active row. */
export function CommandPalette({ onOpenItem, onClose, ...sources }: CommandPaletteProps) {
  const [text, setText] = useState('')
  const [row, setRow] = useState(0)
  const list = useRef<HTMLDivElement>(null)
  const id = useId()

  const results = paletteResults(text, sources)
  // The vault may change while the palette is open, and leave fewer results.
  const active = Math.max(0, Math.min(row, results.length - 1))

  // The palette is told to close before the action runs or the item opens, so whatever appears
  // next comes after that.
  function choose(result: PaletteResult) {
    onClose()
    if (isAction(result)) result.run()
    else onOpenItem(result.record.id)
  }

  // An index outside the results has no entry, so the arrow keys stop at both ends and don't wrap.
  // With three results, ArrowDown on row 2 asks for results[3] and nothing moves.
  function moveTo(next: number) {
    if (!results[next]) return
    setRow(next)
    // This needs the list to hold one child per result, in the same order. A heading among them
    // would shift the index.
    list.current?.children[next]?.scrollIntoView({ block: 'nearest' })
  }

  function onKeyDown(event: KeyboardEvent) {
    // While the person composes a character, Enter and the arrow keys belong to the input method.
    if (event.nativeEvent.isComposing) return
    // The move starts from active, not from row: if row is 7 and only three results are left,
    // active is 2 and ArrowUp leads to 1.
    if (event.key === 'ArrowDown') moveTo(active + 1)
    else if (event.key === 'ArrowUp') moveTo(active - 1)
    else if (event.key === 'Enter') results[active] && choose(results[active])
    else return
    // Only the three handled keys get here. Without this, the arrows would also move the text
    // cursor; all other keys keep their usual effect.
    event.preventDefault()
  }

  return (
    <ModalDialog title="Command palette" titleHidden closeOnBackdrop onClose={onClose} className="palette">
      <div className="input-box search">
        <Icon name="search" />
        <TextInput
          role="combobox"
          aria-label="Search or jump to"
          aria-expanded={results.length > 0}
          aria-controls={id}
          aria-activedescendant={results.length ? `${id}${active}` : undefined}
          placeholder="Search or jump to…"
          value={text}
          onType={(next) => {
            // New text brings other results, so the choice and the scroll position both go back to
            // the top.
            setText(next)
            setRow(0)
            list.current?.scrollTo({ top: 0 })
          }}
          onKeyDown={onKeyDown}
        />
        <kbd className="note">esc</kbd>
      </div>
      <div id={id} ref={list} role="listbox" aria-label="Results" className="palette-results">
        {results.map((result, index) => (
          <button
            key={isAction(result) ? result.label : result.record.id}
            id={`${id}${index}`}
            type="button"
            className="row"
            role="option"
            aria-selected={index === active}
            tabIndex={-1}
            // The field keeps the focus.
            onMouseDown={(event) => event.preventDefault()}
            onPointerMove={() => setRow(index)}
            onClick={() => choose(result)}
          >
            <ResultText result={result} />
            <Icon name="more" />
          </button>
        ))}
      </div>
      {!results.length && (
        <p className="quiet" role="status">
          No matches on this device.
        </p>
      )}
    </ModalDialog>
  )
}

function ResultText({ result }: { result: PaletteResult }) {
  if (isAction(result)) {
    return (
      <>
        <span className="tile tile-letter" aria-hidden="true">
          {paletteGlyph(result)}
        </span>
        <span className="row-text">
          <b>{result.label}</b> <small>{result.go ? 'Go to' : 'Action'}</small>
        </span>
      </>
    )
  }
  return (
    <>
      <BrandTile payload={result.payload} />
      <span className="row-text">
        <b>{titleOf(result.payload)}</b> <small>{itemSubtitle(result.payload)}</small>
      </span>
    </>
  )
}
