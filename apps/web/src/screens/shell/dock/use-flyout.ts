/**
 * Which flyout of the dock is open, one at most.
 *
 * A flyout opens when the mouse points at its entry or the keyboard moves the focus there. A finger needs two presses:
 * the first one shows the section, which a flyout would cover, and the second one opens the flyout.
 */
import { type FocusEvent, type PointerEvent, useEffect, useRef, useState } from 'react'

export function useFlyout<Name extends string>() {
  const [open, setOpen] = useState<Name | null>(null)
  const dock = useRef<HTMLElement>(null)

  /** Moves the focus out of the flyout first, to the button of its entry. */
  function close() {
    const entry = document.activeElement?.closest('.dock-entry')
    entry?.querySelector('button')?.focus()
    setOpen(null)
  }

  useEffect(() => {
    if (!open) return
    const closeOutside = ({ target }: Event) => !dock.current?.contains(target as Node) && setOpen(null)
    document.addEventListener('pointerdown', closeOutside)
    return () => document.removeEventListener('pointerdown', closeOutside)
  }, [open])

  return {
    open,
    close,
    toggle: (name: Name) => (open === name ? close() : setOpen(name)),

    dockEvents: {
      ref: dock,
      onPointerLeave({ pointerType, currentTarget }: PointerEvent) {
        if (pointerType !== 'touch' && !currentTarget.querySelector(':focus-visible')) close()
      },
      onBlur({ relatedTarget, currentTarget }: FocusEvent) {
        if (relatedTarget && !currentTarget.contains(relatedTarget)) setOpen(null)
      },
      onKeyDown({ key }: { key: string }) {
        if (key === 'Escape') close()
      },
    },

    entryEvents: (name: Name) => ({
      onPointerEnter({ pointerType }: PointerEvent) {
        setOpen((last) => (pointerType === 'touch' && last !== name ? null : name))
      },
      onFocus({ relatedTarget, currentTarget, target }: FocusEvent) {
        if (!currentTarget.contains(relatedTarget) && target.matches(':focus-visible')) setOpen(name)
      },
    }),
  }
}
