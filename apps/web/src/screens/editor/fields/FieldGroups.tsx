/*
 * Lays out the fields of one type as titled sections with rows, and renders an EditorField for
 * each field. The payload and the flags pass through unchanged, while onChange gets the field's
 * key added on the way up.
 */
import type { ItemPayload, ItemType } from '@orvane-tavra/web-core'
import { useId } from 'react'
import { EditorField } from './EditorField.tsx'
import { layoutEditorFields } from './layout-editor-fields.ts'

interface FieldGroupsProps {
  type: ItemType
  payload: ItemPayload
  codeFirst: boolean
  isRotation: boolean
  onChange: (key: string, value: string) => void
  /**
   * Only the field with the key number receives this, so revealing another secret doesn't uncover
   * the number in the preview.
   */
  onCardNumberReveal: (isShown: boolean) => void
}

/** The fields of an item's type in their groups. The fields of a row stand side by side. */
export function FieldGroups({ type, onChange, onCardNumberReveal, ...shared }: FieldGroupsProps) {
  // Prefixes the ids of the controls, so that two forms on a page can't share one.
  const formId = useId()
  return layoutEditorFields(type).map(({ title, rows }) => (
    <section key={title ?? ''} className="form editor-group" aria-label={title}>
      {title && <h2>{title}</h2>}
      {rows.map((row) => (
        <div key={row[0]?.key} className="field-row">
          {row.map((field) => (
            <EditorField
              {...shared}
              key={field.key}
              formId={formId}
              field={field}
              onChange={(value) => onChange(field.key, value)}
              onRevealChange={field.key === 'number' ? onCardNumberReveal : undefined}
            />
          ))}
        </div>
      ))}
    </section>
  ))
}
