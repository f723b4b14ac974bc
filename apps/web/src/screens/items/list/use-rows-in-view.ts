import { type RefObject, useEffect, useLayoutEffect, useState } from 'react'
import { flushSync } from 'react-dom'

interface RowsInView {
  first: number
  /** The first row behind those in view. */
  end: number
  /** In the pixels that attributes count in, which a larger text size enlarges. */
  rowHeight: number
}

/** Rows that are drawn on each side of the view, so that quick scrolling meets no gap. */
const ROWS_AROUND = 16
/**
 * Others are drawn once fewer than these are left. The distance between the two numbers also keeps a rounded height
 * from moving the view back and forth over the point where that happens.
 */
const LEAST_ROWS_AROUND = 6

/**
 * Which rows of a list can be seen in the column that scrolls around it. All rows are equally high; one that is drawn
 * is measured, since their height follows the text size.
 */
export function useRowsInView(list: RefObject<HTMLElement | null>): RowsInView {
  const [rows, setRows] = useState<RowsInView>({ first: 0, end: 30, rowHeight: 60 })

  // After every drawing: the list, or what stands above it, may be another one now.
  useLayoutEffect(() => setRows((last) => measure(list.current!, last)))

  useEffect(() => {
    const column = list.current!.parentElement!
    // Drawn at once, since the browser shows what was scrolled to in this very frame.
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
