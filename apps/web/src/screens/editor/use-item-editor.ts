import type { ItemPayload } from '@orvane-tavra/web-core'
import { useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { useFeedback } from '../../ui/use-feedback.ts'
import { type OnUnsavedChange, useUnsaved } from '../../ui/use-unsaved.ts'
import { type EditorStart, type EditorState, finishEditing, hasUnsavedChanges, startEditing } from './editor-state.ts'

/** Makes one of the moves of `editor-state.ts`. */
export type Change = <Rest extends unknown[]>(
  move: (state: EditorState, ...rest: Rest) => EditorState,
  ...rest: Rest
) => void

interface EditorOptions extends EditorStart {
  onSave: (payload: ItemPayload) => unknown
  onDelete?: () => unknown
  onUnsavedChange?: OnUnsavedChange
  /** Called after every change with what is unsaved, and with null when nothing is any more. */
  onType?: (typed: EditorState | null) => void
}

/** The working copy of the item, and how it is saved or deleted. */
export function useItemEditor({ onSave, onDelete, onUnsavedChange, onType, ...start }: EditorOptions) {
  const [state, setState] = useState(() => startEditing(start))
  const { busy, feedback, run } = useFeedback()

  const isUnsaved = hasUnsavedChanges(state, start.item)
  useUnsaved(isUnsaved, onUnsavedChange)
  useUnsavedText(isUnsaved ? state : null, onType)

  /** Ignores what is typed during a save: it would be lost when the editor closes. */
  const change: Change = (move, ...rest) => {
    if (!busy) setState((last) => move(last, ...rest))
  }

  function save() {
    if (busy) return
    void run(() => {
      const end = finishEditing(state)
      return 'refused' in end ? setState(end.refused) : onSave(end.payload)
    })
  }

  return { state, change, save, remove: () => void run(() => onDelete?.()), busy, feedback }
}

function useUnsavedText(typed: EditorState | null, onType: EditorOptions['onType']) {
  const told = useRef<EditorState | null>(null)
  const tell = useEffectEvent((news: EditorState | null) => {
    if (news !== told.current) onType?.(news)
    told.current = news
  })
  useLayoutEffect(() => tell(typed), [typed])
}
