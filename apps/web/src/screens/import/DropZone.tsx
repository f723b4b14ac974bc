import { type DragEvent, useRef, useState } from 'react'
import type { ImportState } from './use-import.ts'

interface DropZoneProps {
  state: ImportState
  /** Called also while another file is being imported. */
  onFile: (file: File) => void
}

/** Takes a file, dropped or chosen. */
export function DropZone({ state, onFile }: DropZoneProps) {
  const chooser = useRef<HTMLInputElement>(null)
  const [isOver, setIsOver] = useState(false)
  const isBusy = state.step === 'busy'
  // Only one button on the page is the main one: the one that leads on from the file, once it is there, else this one.
  const leadsOn = 'found' in state ? Boolean(state.found?.items.length) : state.step === 'done'

  const take = (files: FileList | null) => {
    const file = files?.[0]
    if (file) onFile(file)
  }

  /** Without `preventDefault` the browser would leave the vault and show the dropped file. */
  function dragOver(event: DragEvent) {
    event.preventDefault()
    setIsOver(true)
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a short way for the pointer; the keyboard has the button
    <div
      className="card drop-zone"
      data-over={isOver || undefined}
      aria-busy={isBusy}
      onDragEnter={dragOver}
      onDragOver={dragOver}
      onDragLeave={({ currentTarget, relatedTarget }) => {
        if (!currentTarget.contains(relatedTarget as Node | null)) setIsOver(false)
      }}
      onDrop={(event) => {
        event.preventDefault()
        setIsOver(false)
        take(event.dataTransfer.files)
      }}
    >
      <input
        ref={chooser}
        type="file"
        hidden
        tabIndex={-1}
        aria-label="Password export"
        accept=".csv,.json,text/csv,application/json"
        disabled={isBusy}
        onChange={({ target }) => {
          take(target.files)
          // So that the same file can be chosen again.
          target.value = ''
        }}
      />
      <span className="tile tile-letter" aria-hidden="true">
        {isBusy ? <i className="spinner" /> : '↑'}
      </span>
      <p role="status">
        <b>{statusText(state, isOver)}</b>
      </p>
      {/* The figures change too often to be read out. */}
      <p className="note">{(isBusy && state.progress) || 'CSV or JSON · 1Password, Bitwarden, Chrome exports'}</p>
      <button
        type="button"
        className={leadsOn ? 'button' : 'button button-main'}
        disabled={isBusy}
        onClick={() => chooser.current?.click()}
      >
        Choose a file
      </button>
    </div>
  )
}

function statusText({ step }: ImportState, isOver: boolean): string {
  if (step === 'busy') return 'Importing your items…'
  if (isOver) return 'Drop your file to begin'
  return step === 'done' ? 'Import complete' : 'Drag and drop your export'
}
