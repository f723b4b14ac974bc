import { useEffect } from 'react'
import { ItemEditor, type ItemEditorProps } from '../../screens/editor/ItemEditor.tsx'
import type { App } from '../app.ts'
import { setUnsaved } from '../open-vault/selection.ts'
import { dropText, holdText, keepText } from './kept-text.ts'

interface KeptItemEditorProps extends Omit<ItemEditorProps, 'onSave' | 'onDelete' | 'onType' | 'onUnsavedChange'> {
  app: App
  /** What is typed is kept under this id. */
  textId: string
  /** Resolves with undefined or false when nothing was saved. */
  onSave: (...args: Parameters<ItemEditorProps['onSave']>) => Promise<unknown>
  /** Resolves with whether the item was deleted. */
  onDelete?: () => Promise<boolean>
}

/** The editor of an item. What is typed into it outlasts a lock. */
export function KeptItemEditor({ app, textId, onSave, onDelete, ...editor }: KeptItemEditorProps) {
  useEffect(() => holdText(textId), [textId])

  async function dropAfter(work: Promise<unknown>) {
    if (await work) dropText(app, textId)
  }
  return (
    <ItemEditor
      {...editor}
      onSave={(payload) => dropAfter(onSave(payload))}
      onDelete={onDelete && (() => dropAfter(onDelete()))}
      onType={(typed) => (typed ? void keepText(app, textId, typed) : dropText(app, textId))}
      onUnsavedChange={(isUnsaved) => setUnsaved(app, isUnsaved)}
    />
  )
}
