import { useRef } from 'react'
import { flushSync } from 'react-dom'
import { isPieceMissing } from '../../lib/missing-piece.ts'
import { PANELS } from '../../lib/places.ts'
import { ImportCard } from '../../screens/import/ImportCard.tsx'
import { ItemList } from '../../screens/items/list/ItemList.tsx'
import { PinnedSection } from '../../screens/items/list/PinnedSection.tsx'
import { CrashGuard, CrashNote } from '../../ui/CrashGuard.tsx'
import { explain } from '../connection.ts'
import { copyItem } from '../items/copy-to-clipboard.ts'
import { OpenItem } from '../items/OpenItem.tsx'
import { NothingToShow } from './NothingToShow.tsx'
import type { PanelProps } from './panel-props.ts'
import { screenOf } from './panels.tsx'
import { closePanel, openPanel } from './selection.ts'

/**
 * The content of the shell: a panel, or the list of items with one of them beside it.
 *
 * Each panel and item has a scrolling element of its own, by its key. In a shared one it would open scrolled as far as
 * the one before it.
 */
export function OpenPlace(props: PanelProps) {
  const { app, state, view, preferences } = props
  const { panel, filter, query } = state.open
  const browse = useRef<HTMLDivElement>(null)

  const openItem = (id: string) => openPanel(app, id)

  const Screen = screenOf(panel)
  if (Screen || (view.userItems.length === 0 && !view.isEdited)) {
    return (
      <div key={panel} className="page">
        <CrashGuard
          fallback={(error, tryAgain) => <CrashedPanel error={error} onTryAgain={tryAgain} onReload={app.reload} />}
        >
          {Screen ? <Screen {...props} /> : <NothingToShow {...props} />}
        </CrashGuard>
      </div>
    )
  }

  /** Gives the focus back to the item's row, so that a person with a keyboard goes on from there. */
  function closeItem() {
    const row = browse.current?.querySelector<HTMLElement>('[role=option][aria-selected=true]')
    flushSync(() => closePanel(app))
    row?.focus()
  }

  /** The list then says itself that it is empty. On a phone, `NothingToShow` would say so once more below it. */
  const isSaidInList = !query && Boolean(filter.type || filter.codes)
  return (
    <div ref={browse} className="browse" data-open={view.isOpened || undefined}>
      <ItemList
        items={view.visible}
        selectedId={view.activeItem?.record.id ?? null}
        filter={filter}
        query={query}
        calm={preferences.calm}
        title={view.listTitle}
        banner={
          <>
            <ImportCard onImport={() => openPanel(app, PANELS.import)} />
            <PinnedSection items={view.listedItems} onOpen={openItem} onCopy={(item) => copyItem(app, item)} />
          </>
        }
        onOpen={openItem}
        onCreate={(id, type) => openPanel(app, id, type)}
      />
      {view.isOpened || view.activeItem ? (
        <div key={view.isOpened ? panel : view.activeItem?.record.id} className="open-item">
          <OpenItem {...props} onClose={closeItem} />
        </div>
      ) : (
        <div className={isSaidInList ? 'open-item' : undefined}>
          {view.visible.length === 0 && <NothingToShow {...props} />}
        </div>
      )}
    </div>
  )
}

interface CrashedPanelProps {
  error: unknown
  onTryAgain: () => void
  onReload: () => void
}

function CrashedPanel({ error, onTryAgain, onReload }: CrashedPanelProps) {
  // React never asks a second time for code that it couldn't get.
  const [label, run] = isPieceMissing(error) ? ['Load again', onReload] : ['Try again', onTryAgain]
  const text = explain(error, () => 'Everything else in your vault still works.')
  return <CrashNote text={text} label={label} onPress={run} />
}
