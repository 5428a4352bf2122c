import type { ReactElement } from 'react'
import { KeyValueTable, type TipDetail } from '#ui/components/primitives/tooltip/key-value-table.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import styles from './parts.module.css'

export interface TipCardContent {
  title: string
  text?: string | undefined
  rows?: readonly TipDetail[]
  note?: string | undefined
}

/** A text shows as it is; anything more as a card. The child takes the focus, or is a header. */
export function TipCard({ tip, children }: { tip: string | TipCardContent | undefined; children: ReactElement }) {
  if (!tip || typeof tip === 'string') return <OptionalTooltip content={tip}>{children}</OptionalTooltip>
  const { title, text, rows, note } = tip
  return (
    <OptionalTooltip
      size="card"
      content={
        <>
          <KeyValueTable title={title} hint={text} layout="table" {...(rows && { details: rows })} />
          {note && <code className={styles.tipNote}>{note}</code>}
        </>
      }
    >
      {children}
    </OptionalTooltip>
  )
}
