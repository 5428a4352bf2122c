import { useState } from 'react'

const shownAtFirst = 6

/** The first rows of a long card, and the way to all. */
export function useExpandableRows<Row>(rows: readonly Row[]) {
  const [expanded, setExpanded] = useState(false)
  return {
    rows: expanded ? rows : rows.slice(0, shownAtFirst),
    toggle: {
      hidden: expanded ? 0 : Math.max(rows.length - shownAtFirst, 0),
      expanded: expanded && rows.length > shownAtFirst,
      onToggle: () => setExpanded(!expanded),
    },
  }
}
