import type { ReactNode } from 'react'
import { SplitRow } from '../slots/split-row.tsx'

interface SessionSidesProps {
  /** What stands beside the conversation now, by a name that stays. */
  sides: Readonly<Record<string, ReactNode>>
  children: ReactNode
}

/** A conversation, and what the person wants to see beside it. It goes on undisturbed while something comes or goes. */
export function SessionSides({ sides, children }: SessionSidesProps) {
  const shown = Object.keys(sides).filter((name) => Boolean(sides[name]))
  const paneIds = ['conversation', ...shown]
  return (
    <SplitRow
      splitId="session-sides"
      paneIds={paneIds}
      render={(index) => (index === 0 ? children : sides[paneIds[index]!])}
    />
  )
}
