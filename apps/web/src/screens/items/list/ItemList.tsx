/*
 * Draws a long list as a listbox that holds only some of its rows. `useRowsInView` measures what
 * is in view, `drawnRows` turns that into the indexes to render, and blank spacers take the height
 * of the rows between them. Keys go through `rowAfterKey` to a target row, which is drawn, focused
 * and opened in that order. The parent owns the items and the selection.
 */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { Fragment, type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { ListFilter, NewItemType, PANELS } from '../../../lib/places.ts'
import { CodesEmptyState, TypeEmptyState } from './EmptyStates.tsx'
import { ItemRow } from './ItemRow.tsx'
import { drawnRows, rowAfterKey } from './row-window.ts'
import { useRowsInView } from './use-rows-in-view.ts'
import '../items.css'

interface ItemListProps {
  items: DecryptedItem[]
  selectedId: string | null
  filter: ListFilter
  query: string
  calm?: boolean
  title?: string
  /** Stands above the rows, but below them during a search: a phone's keyboard leaves little room for the results. */
  banner?: ReactNode
  onOpen: (itemId: string) => void
  onCreate: (panel: typeof PANELS.newItem, type: NewItemType) => void
}

/** The column of items. Only the rows in view are drawn, so that ten thousand scroll like ten. */
export function ItemList(props: ItemListProps) {
  const { items, selectedId, filter, query, calm = true, title = 'All items', banner, onOpen, onCreate } = props
  const list = useRef<HTMLDivElement>(null)
  const { rowHeight, ...inView } = useRowsInView(list)
  // The row that got the focus last stays drawn: if it were removed, the focus would be lost.
  const [visitedId, setVisitedId] = useState<string | null>(null)

  // Gives -1 for null or an item that isn't in the list. The tab stop then falls back to the first
  // row, so that Tab can still enter the list.
  const indexOf = (itemId: string | null) => items.findIndex(({ record }) => record.id === itemId)
  const tabStop = Math.max(indexOf(selectedId), 0)
  // The tab stop is drawn even when scrolled out of view; without it, Tab would find no row to
  // enter.
  const rows = drawnRows(items.length, inView, [tabStop, indexOf(visitedId)])
  // Stands in for `length` rows left out. With rows 0, 40 and 41 drawn out of 10,000, the gaps are
  // 0, 39, 0 and, at the end, 9958 rows. This needs the indexes in ascending order.
  const gap = (length: number) => length > 0 && <svg aria-hidden="true" width="1" height={length * rowHeight} />

  // biome-ignore lint/correctness/useExhaustiveDependencies: another filter or search starts the list at its top
  useLayoutEffect(() => {
    list.current!.parentElement!.scrollTop = 0
  }, [title, query])

  // `aria-posinset` counts from 1 and indexes from 0: on row 3 the index is 2, ArrowDown gives 3,
  // and the row to focus has position 4. Without a focused row the index is -1.
  function moveFocus(event: KeyboardEvent<HTMLElement>) {
    const focused = (event.target as Element).closest('[role=option]')
    const next = rowAfterKey(event.key, Number(focused?.ariaPosInSet ?? 0) - 1, items.length)
    // Other keys keep their usual effect in the browser.
    if (next === null) return
    event.preventDefault()
    const { id } = items[next]!.record
    // The target may not be drawn yet. Rendering it at once makes sure that the query below finds
    // it.
    flushSync(() => setVisitedId(id))
    const row = list.current!.querySelector<HTMLElement>(`[aria-posinset="${next + 1}"]`)!
    // The browser's own scrolling on focus is turned off, so that only the next line moves the
    // list, and no further than needed.
    row.focus({ preventScroll: true })
    row.scrollIntoView({ block: 'nearest' })
    onOpen(id)
  }

  return (
    <section aria-label={title}>
      <header className="browse-head">
        <h1>{title}</h1>
        <span className="note">Recently used</span>
      </header>
      {!query && banner}
      <div ref={list} className="item-rows" role="listbox" aria-label={title} onKeyDown={moveFocus}>
        <svg className="all-rows" aria-hidden="true" width="0" height={items.length * rowHeight} />
        {rows.map((index, position) => {
          // `index` is the place among all items, `position` the one among the drawn rows.
          const item = items[index]!
          return (
            <Fragment key={item.record.id}>
              {gap(index - (rows[position - 1] ?? -1) - 1)}
              <ItemRow
                item={item}
                position={index + 1}
                count={items.length}
                isSelected={item.record.id === selectedId}
                isTabStop={index === tabStop}
                showsCode={filter.codes}
                calm={calm}
                onFocus={() => setVisitedId(item.record.id)}
                onOpen={() => onOpen(item.record.id)}
              />
            </Fragment>
          )
        })}
        {gap(items.length - (rows.at(-1) ?? -1) - 1)}
      </div>
      {query && banner}
      {items.length === 0 && !query && filter.codes && <CodesEmptyState onCreate={onCreate} />}
      {items.length === 0 && !query && filter.type && <TypeEmptyState type={filter.type} onCreate={onCreate} />}
    </section>
  )
}
