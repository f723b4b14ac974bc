import { type ReactNode, useEffectEvent, useId, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { addBackHandler } from './back-handlers.ts'
import { holdFocus } from './hold-focus.ts'
import { Icon } from './Icon.tsx'

interface ModalDialogProps {
  /** A paragraph above the title. It isn't read out with it, so it may change all the time. */
  eyebrow?: ReactNode
  title: ReactNode
  /** For a dialog that shows by itself what it is: the title is only read out. */
  titleHidden?: boolean
  /** Explains the title and is read out with it. */
  description?: ReactNode
  /** Called on Escape, by the close button, by the browser's Back and, with `closeOnBackdrop`, by a press beside it. */
  onClose: () => void
  /** Puts a close button beside the title, with this as its accessible name. */
  closeLabel?: string
  closeOnBackdrop?: boolean
  role?: 'dialog' | 'alertdialog'
  className?: string
  children?: ReactNode
}

/** A card in front of everything else. Its first field gets the focus, which goes back when the dialog closes. */
export function ModalDialog(props: ModalDialogProps) {
  const {
    eyebrow,
    title,
    titleHidden,
    description,
    onClose,
    closeLabel,
    closeOnBackdrop,
    role = 'dialog',
    className = '',
  } = props
  const id = useId()
  const layer = useRef<HTMLDivElement>(null)
  const dialog = useRef<HTMLElement>(null)
  // Read before anything in the dialog can take the focus.
  const [opener] = useState(() => document.activeElement)
  const close = useEffectEvent(onClose)

  // The focus goes back before the layer leaves the page, so that a screen that opens in its place can still take it.
  useLayoutEffect(() => {
    const onClosed = addBackHandler(() => close())
    const letGo = holdFocus(layer.current!, dialog.current!, () => close())
    return () => {
      onClosed()
      letGo()
      if (opener instanceof HTMLElement) opener.focus()
    }
  }, [opener])

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: a short way for the pointer; the keyboard has Escape
    <div
      ref={layer}
      className="scrim"
      onMouseDown={(event) => {
        if (event.target !== event.currentTarget) return
        // Otherwise the press would take the focus from the dialog, or from the control that gets it back.
        event.preventDefault()
        if (closeOnBackdrop) onClose()
      }}
    >
      {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles are modal */}
      <section
        ref={dialog}
        className={`card dialog ${className}`}
        role={role}
        aria-modal="true"
        aria-labelledby={`${id}title`}
        aria-describedby={description ? `${id}description` : undefined}
        tabIndex={-1}
      >
        <header className={titleHidden ? 'unseen' : 'dialog-head'}>
          {eyebrow}
          <h2 id={`${id}title`}>{title}</h2>
          {closeLabel && (
            <button type="button" className="button button-quiet button-icon" aria-label={closeLabel} onClick={onClose}>
              <Icon name="close" />
            </button>
          )}
          {description && (
            <p id={`${id}description`} className="quiet">
              {description}
            </p>
          )}
        </header>
        {props.children}
      </section>
    </div>,
    document.body,
  )
}
