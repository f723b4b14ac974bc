import { type ItemPayload, itemTypeOf, listOf, textOf, titleOf } from '@orvane-tavra/web-core'
import { Fragment } from 'react'
import { focusOnArrival } from '../../lib/focus-on-arrival.ts'
import { Feedback } from '../../ui/Feedback.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { NotesAndCollection, TitleField } from './CommonFields.tsx'
import { CardPreview } from './card/CardPreview.tsx'
import { EditorActions } from './EditorActions.tsx'
import './editor.css'
import {
  type EditorStart,
  type EditorState,
  leaveTitle,
  pickedType,
  pickType,
  removePasskey,
  revealCardNumber,
  setValue,
} from './editor-state.ts'
import { FieldGroups } from './fields/FieldGroups.tsx'
import { ItemTypeChips } from './ItemTypeChips.tsx'
import { OneTimeCodeSection } from './one-time-code/OneTimeCodeSection.tsx'
import { PasskeyList } from './PasskeyList.tsx'
import { useItemEditor } from './use-item-editor.ts'

export interface ItemEditorProps extends EditorStart {
  /** The editor was opened to set up the one-time code, so the person starts there. */
  isForCode?: boolean
  /** Offered while the name of a collection is typed. */
  collections: readonly { name: string }[]
  onSave: (payload: ItemPayload) => unknown
  onDelete?: () => unknown
  onShare?: () => void
  onCancel: () => void
  onUnsavedChange?: (isUnsaved: boolean) => void
  onType?: (typed: EditorState | null) => void
  /** Asks the person before a passkey is removed. */
  confirm?: (question: string) => boolean
}

/** The form in which an item is made or edited. Nothing is stored or sent before the person saves. */
export function ItemEditor(props: ItemEditorProps) {
  const { item, initialGenerate = false, collections, onDelete, onShare, onCancel } = props
  const { state, change, save, remove, busy, feedback } = useItemEditor(props)
  const { payload, codeFirst } = state
  const type = itemTypeOf(payload)
  const passkeys = listOf(payload.passkeys)
  const codeSection = type === 'login' && <OneTimeCodeSection state={state} isStart={props.isForCode} change={change} />

  return (
    // The attribute keeps the browser extension out of the vault's own fields.
    <form
      className="card form editor"
      autoComplete="off"
      data-orvane-tavra-ignore=""
      onSubmit={(event) => {
        event.preventDefault()
        save()
      }}
      onKeyDown={(event) => {
        // Enter on a radio button would submit the form and save a half-written item.
        if (event.key === 'Enter' && (event.target as Element).matches('[type=radio]')) event.preventDefault()
      }}
    >
      <header className="line editor-head">
        <h1 tabIndex={-1} ref={item ? focusOnArrival : undefined}>
          {item ? `Edit ${titleOf(item.payload)}` : 'New item'}
        </h1>
        <button type="button" className="button button-quiet button-icon" aria-label="Close editor" onClick={onCancel}>
          <Icon name="close" />
        </button>
      </header>
      {!item && <ItemTypeChips type={pickedType(state)} onPick={(next) => change(pickType, next)} />}
      <TitleField
        payload={payload}
        isStart={!item}
        wasLeft={state.titleLeft}
        onLeave={() => change(leaveTitle)}
        onType={(title) => change(setValue, 'title', title)}
      />
      <Fragment key={state.round}>
        {type === 'card' && <CardPreview payload={payload} isNumberShown={state.cardNumberShown} />}
        {codeFirst && codeSection}
        {codeFirst && <h2 className="eyebrow">SIGN-IN DETAILS</h2>}
        {type && (
          <FieldGroups
            type={type}
            payload={payload}
            codeFirst={codeFirst}
            isRotation={initialGenerate}
            onChange={(key, value) => change(setValue, key, value)}
            onCardNumberReveal={(isShown) => change(revealCardNumber, isShown)}
          />
        )}
        {!codeFirst && codeSection}
        {passkeys.length > 0 && (
          <PasskeyList
            passkeys={passkeys}
            onRemove={(passkey) => change(removePasskey, passkey)}
            confirm={props.confirm}
          />
        )}
        <NotesAndCollection
          payload={payload}
          collections={collections}
          onType={(key, text) => change(setValue, key, text)}
        />
      </Fragment>
      {feedback && <Feedback feedback={feedback} />}
      <EditorActions
        itemTitle={titleOf(item?.payload ?? payload)}
        canSave={textOf(payload.title).trim() !== ''}
        busy={busy}
        onCancel={onCancel}
        onShare={item && onShare}
        onDelete={item && onDelete && remove}
      />
    </form>
  )
}
