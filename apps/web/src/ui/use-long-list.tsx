import { useState } from 'react'

const ROWS_AT_ONCE = 100

/** The first rows of a list, and a button for more: to draw thousands at once would hold up the page. */
export function useLongList<Row>(rows: readonly Row[]) {
  const [limit, setLimit] = useState(ROWS_AT_ONCE)
  const rest = rows.length - limit
  const showMore = rest > 0 && (
    <button type="button" className="button" onClick={() => setLimit(limit + ROWS_AT_ONCE)}>
      Show more ({rest.toLocaleString()} left)
    </button>
  )
  return { shown: rows.slice(0, limit), showMore }
}
