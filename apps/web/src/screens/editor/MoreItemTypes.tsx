import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import type { NewItemType } from '../../lib/places.ts'
import { Icon } from '../../ui/Icon.tsx'

interface MoreItemTypesProps {
  options: readonly { value: NewItemType; label: string; name: string }[]
  type: NewItemType
  onPick: (type: NewItemType) => void
}

/** The types that few people need, in a menu beside the others. */
export function MoreItemTypes({ options, type, onPick }: MoreItemTypesProps) {
  const [isOpen, setOpen] = useState(false)
  const control = useRef<HTMLDivElement>(null)
  const button = useRef<HTMLButtonElement>(null)
  const current = options.find(({ value }) => value === type)

  useEffect(() => {
    if (!isOpen) return
    const rows = [...control.current!.querySelectorAll<HTMLElement>('[role=menuitemradio]')]
    const chosen = rows.find((row) => row.ariaChecked === 'true')
    ;(chosen ?? rows[0])?.focus()
    const closeOutside = ({ target }: Event) => !control.current?.contains(target as Node) && setOpen(false)
    document.addEventListener('pointerdown', closeOutside)
    return () => document.removeEventListener('pointerdown', closeOutside)
  }, [isOpen])

  function close() {
    button.current?.focus()
    setOpen(false)
  }

  function onMenuKeyDown(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }[event.key]
    if (step) {
      event.preventDefault()
      const rows = [...event.currentTarget.querySelectorAll('button')]
      rows.at((rows.indexOf(event.target as HTMLButtonElement) + step) % rows.length)?.focus()
    }
    if (event.key === 'Escape') event.preventDefault()
    // Closing focuses the button, so Tab moves on from there.
    if (event.key === 'Escape' || event.key === 'Tab') close()
  }

  return (
    <div ref={control} className="editor-more">
      <button
        ref={button}
        type="button"
        className={current ? 'chip editor-more-chosen' : 'chip'}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        aria-label={current ? `More item types, ${current.label} selected` : 'More item types'}
        onClick={() => setOpen(!isOpen)}
        onKeyDown={(event) => {
          if (event.key !== 'ArrowDown') return
          event.preventDefault()
          setOpen(true)
        }}
      >
        {current?.label ?? 'More'}
        <Icon name="down" />
      </button>
      {isOpen && (
        <div className="menu" role="menu" aria-label="More item types" tabIndex={-1} onKeyDown={onMenuKeyDown}>
          {options.map(({ value, label, name }) => (
            <button
              key={value}
              type="button"
              className="menu-row"
              role="menuitemradio"
              aria-checked={value === type}
              aria-label={name}
              tabIndex={-1}
              onClick={() => {
                onPick(value)
                close()
              }}
            >
              {label}
            </button>
          ))}
        </div>
      )}
    </div>
  )
}
