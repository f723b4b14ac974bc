import { type RefObject, useEffect, useLayoutEffect, useState } from 'react'
import { flushSync } from 'react-dom'

interface RowsInView {
  first: number
  /** The first row below those in view. */
  end: number
  /** In pixels as attributes count them: before the zoom with which the page makes its text larger. */
  rowHeight: number
}

/** Rows that are drawn on each side of the view, so that quick scrolling meets no gap. */
const ROWS_AROUND = 16
/**
 * When fewer rows than this are left on one side of the view, the list is drawn again with `ROWS_AROUND` on each side.
 * The two numbers lie far enough apart that a rounded height can't cause one drawing after another.
 */
const LEAST_ROWS_AROUND = 6

/**
 * Which rows of a list can be seen in the column that scrolls around it. All rows have the same height, which follows
 * the text size, so it is measured on a drawn row.
 */
export function useRowsInView(list: RefObject<HTMLElement | null>): RowsInView {
  const [rows, setRows] = useState<RowsInView>({ first: 0, end: 30, rowHeight: 60 })

  // Measures after every drawing, because the list or what stands above it may have changed.
  useLayoutEffect(() => setRows((last) => measure(list.current!, last)))

  useEffect(() => {
    const column = list.current!.parentElement!
    // Draws at once, because the browser shows the new scroll position in this very frame.
    const follow = () => flushSync(() => setRows((last) => measure(list.current!, last)))
    const sizes = new ResizeObserver(follow)
    sizes.observe(column)
    column.addEventListener('scroll', follow, { passive: true })
    return () => {
      sizes.disconnect()
      column.removeEventListener('scroll', follow)
    }
  }, [list])

  return rows
}

function measure(list: HTMLElement, last: RowsInView): RowsInView {
  const row = list.querySelector('[role=option]')
  const heightOnScreen = row?.getBoundingClientRect().height
  // An empty or hidden list has nothing to measure.
  if (!row || !heightOnScreen) return last

  const column = list.parentElement!.getBoundingClientRect()
  const { top } = list.getBoundingClientRect()
  const first = Math.floor((column.top - top) / heightOnScreen)
  const end = Math.ceil((column.bottom - top) / heightOnScreen)
  const rowHeight = Number.parseFloat(getComputedStyle(row).height)
  const isCovered = last.first <= first - LEAST_ROWS_AROUND && last.end >= end + LEAST_ROWS_AROUND
  if (isCovered && rowHeight === last.rowHeight) return last
  return { first: first - ROWS_AROUND, end: end + ROWS_AROUND, rowHeight }
}
