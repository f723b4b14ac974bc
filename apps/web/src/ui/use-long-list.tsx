import { useState } from 'react'

/**
 * The first rows of a list, and a button for more: to draw thousands at once would hold up the page. Where a row has many
 * parts, fewer are drawn at once.
 */
export function useLongList<Row>(rows: readonly Row[], rowsAtOnce = 100) {
  const [limit, setLimit] = useState(rowsAtOnce)
  const rest = rows.length - limit
  const showMore = rest > 0 && (
    <button type="button" className="button" onClick={() => setLimit(limit + rowsAtOnce)}>
      Show more ({rest.toLocaleString()} left)
    </button>
  )
  return { shown: rows.slice(0, limit), showMore }
}
