/** The fields that every item has, whatever its type. */
import { type ItemPayload, textOf } from '@orvane-tavra/web-core'
import { useId } from 'react'
import { focusOnArrival } from '../../lib/focus-on-arrival.ts'
import { Labelled } from '../../ui/Labelled.tsx'
import { TextBox, TextInput } from '../../ui/TextInput.tsx'
import { Problem } from './fields/Problem.tsx'

/** Items of these types have little else to be found by, so the editor asks for a missing title. */
const TITLE_MATTERS = ['api_secret', 'identity', 'secure_note']

interface TitleFieldProps {
  payload: ItemPayload
  /** The person starts here, so the field takes the focus. */
  isStart: boolean
  /** The person has been in the field and left it. Before that, an empty title is no mistake. */
  wasLeft: boolean
  onLeave: () => void
  onType: (title: string) => void
}

export function TitleField({ payload, isStart, wasLeft, onLeave, onType }: TitleFieldProps) {
  const id = useId()
  const title = textOf(payload.title)
  const mayWarn = TITLE_MATTERS.includes(textOf(payload.type))
  return (
    <Labelled id={id} label="Title">
      <TextInput
        id={id}
        value={title}
        placeholder={payload.type === 'card' ? 'e.g. Everyday Visa' : 'e.g. GitHub'}
        isProse
        required
        ref={isStart ? focusOnArrival : undefined}
        onBlur={onLeave}
        onType={onType}
      />
      {mayWarn && <Problem role="alert">{wasLeft && !title.trim() ? 'Add a title.' : null}</Problem>}
    </Labelled>
  )
}

interface NotesAndCollectionProps {
  payload: ItemPayload
  collections: readonly { name: string }[]
  onType: (key: 'notes' | 'collection', text: string) => void
}

/** A secure note consists mostly of its notes, so there they come first. */
export function NotesAndCollection({ payload, collections, onType }: NotesAndCollectionProps) {
  const id = useId()
  const isNote = payload.type === 'secure_note'
  const notes = (
    <Labelled key="notes" id={`${id}notes`} label="Notes" isOptional={!isNote}>
      <TextBox
        id={`${id}notes`}
        rows={isNote ? 10 : 4}
        isProse
        value={textOf(payload.notes)}
        onType={(text) => onType('notes', text)}
      />
    </Labelled>
  )
  const collection = (
    <Labelled key="collection" id={`${id}collection`} label="Collection" isOptional>
      <TextInput
        id={`${id}collection`}
        list={`${id}collections`}
        value={textOf(payload.collection)}
        placeholder="e.g. Work"
        maxLength={40}
        onType={(text) => onType('collection', text)}
      />
      <datalist id={`${id}collections`}>
        {collections.map(({ name }) => (
          <option key={name} value={name} />
        ))}
      </datalist>
    </Labelled>
  )
  return isNote ? [notes, collection] : [collection, notes]
}
