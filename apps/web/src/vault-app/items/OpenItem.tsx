/*
 * Shows the chosen item as an editor or as its details, or shows nothing when there is neither. It
 * keeps no state of its own: it reads the open vault's state and the view, and hands what the
 * person does to functions that work on `app`. The editor comes first and works on the item held
 * in `editing`, while the details show the active item of the view. An opened login also gets a
 * security panel, unless the preferences ask for calm.
 */
import { type DecryptedItem, type ItemPayload, textOf } from '@orvane-tavra/web-core'
import { writeStored } from '../../lib/browser-storage.ts'
import { PANELS } from '../../lib/places.ts'
import { ItemDetail } from '../../screens/items/detail/ItemDetail.tsx'
import { ItemSecurityPanel } from '../../screens/items/detail/ItemSecurityPanel.tsx'
import { recoveryKeyState } from '../account/unconfirmed-recovery-key.ts'
import { type App, updateOpen } from '../app.ts'
import type { PanelProps } from '../open-vault/panel-props.ts'
import { closeEditor, editItem, openPanel, openTotpSetup } from '../open-vault/selection.ts'
import { confirmPreviousSecret, togglePin } from './change-newest-version.ts'
import { copyToClipboard } from './copy-to-clipboard.ts'
import { deleteVaultItem } from './delete-vault-item.ts'
import { KeptItemEditor } from './KeptItemEditor.tsx'
import { saveVaultItem } from './save-vault-item.ts'

interface OpenItemProps extends PanelProps {
  onClose: () => void
}

/** The item beside the list, to read or to edit. */
export function OpenItem({ app, state, view, preferences, onClose }: OpenItemProps) {
  const { editing, sharingIdentity } = state.open
  const { keyBundle } = state.remote
  // Without a sharing identity this returns undefined instead of a handler, so the editor and the
  // details are given nothing to call.
  const share = (item: DecryptedItem) =>
    sharingIdentity ? () => updateOpen(app, { shareTarget: { type: 'item', item } }) : undefined
  const { activeItem, isOpened, isEdited, conflict } = view

  if (editing && isEdited) {
    // `item` has to stay the same object during an edit. deleteVaultItem remembers by that object
    // which version the person was told to review, and a fresh copy would make it forget. The `id`
    // serves as the React key and as the id of the kept text, so another edit starts with a fresh
    // editor and its own text.
    const { id, item, isRotating, isForCode, typed } = editing
    return (
      <KeptItemEditor
        key={id}
        app={app}
        textId={id}
        item={item}
        typed={typed}
        initialTotpOpen={lacksOneTimeCode(item.payload)}
        isForCode={isForCode}
        initialGenerate={isRotating}
        collections={view.collections}
        onSave={(payload) => saveVaultItem(app, payload, item)}
        onDelete={() => deleteVaultItem(app, item)}
        onShare={share(activeItem ?? item)}
        onCancel={() => closeEditor(app)}
      />
    )
  }
  if (!activeItem) return null

  // As the key of the details, the id makes React build them anew for another item, so no local
  // state passes from one item to the next.
  const { id } = activeItem.record
  return (
    <>
      <ItemDetail
        key={id}
        item={activeItem}
        noResults={view.visible.length === 0}
        conflictCopy={conflict !== null}
        onCompare={() => updateOpen(app, { comparing: conflict })}
        onEdit={() => editItem(app, activeItem)}
        onRotate={() => editItem(app, activeItem, { isRotating: true })}
        onConfirmPrevious={() => confirmPreviousSecret(app, activeItem)}
        onShare={share(activeItem)}
        onShareWithAgent={state.mode === 'accounts' ? () => shareWithAgent(app, id) : undefined}
        onPin={() => togglePin(app, activeItem)}
        onCopy={(value) => copyToClipboard(app, value)}
        onClose={isOpened ? onClose : undefined}
      />
      {isOpened && !preferences.calm && activeItem.payload.type === 'login' && (
        <ItemSecurityPanel
          items={view.listedItems}
          item={activeItem}
          isRecoveryKeyConfirmed={!keyBundle || recoveryKeyState(keyBundle) !== 'unconfirmed'}
          onOpen={() => openPanel(app, PANELS.health)}
          onOpenTotp={() => openTotpSetup(app, id)}
        />
      )}
    </>
  )
}

/** The agents console reads these two when it opens. */
function shareWithAgent(app: App, itemId: string) {
  // Both values are written before the panel opens, because the console would otherwise miss them.
  writeStored('session', 'ot.agents.tab', 'access')
  writeStored('session', 'ot.agents.give', itemId)
  openPanel(app, PANELS.agents)
}

/**
 * Only a login can lack a code. A login whose secret reads as '' gives true, an item of another
 * type gives false whatever it holds.
 */
function lacksOneTimeCode({ type, totpSecret }: ItemPayload): boolean {
  return type === 'login' && textOf(totpSecret) === ''
}
