import { Fragment, type ReactNode } from 'react'
import { mergeClassNames } from '../class-names.ts'
import { ShortcutLabel } from '../hotkeys/keycaps.tsx'
import styles from './key-value-table.module.css'

export interface TipDetail {
  label?: string | undefined
  value?: ReactNode
  /** Secondary, and smaller. */
  meta?: boolean
  /** A class that colours the value. */
  tone?: string | undefined
  /** A rule above the row. */
  divider?: boolean
  /** In a list, the row is these, one after the other, instead of label and value. */
  parts?: readonly ReactNode[]
}

export interface RichTip {
  title?: string | undefined
  icon?: ReactNode
  /** A command, whose keys end the title's line. */
  shortcut?: string | undefined
  hint?: string | undefined
  layout?: 'table' | 'list'
  details?: readonly TipDetail[]
}

/** A tip with rows is a card: give its tooltip that size. */
export const isCardTip = ({ details = [] }: RichTip): boolean => details.length > 0

/** The body of a rich tooltip. */
export function KeyValueTable(tip: RichTip) {
  const { title, icon, shortcut, hint, layout, details = [] } = tip
  const Row = layout === 'table' ? TableRow : ListRow
  return (
    <div data-slot="key-value-table" className={styles.tip}>
      {(title || hint) && (
        <div>
          {title && (
            <ShortcutLabel shortcut={shortcut}>
              <span className={mergeClassNames(styles.title, isCardTip(tip) && styles.strong)}>
                {icon}
                {title}
              </span>
            </ShortcutLabel>
          )}
          {hint && <p className={styles.meta}>{hint}</p>}
        </div>
      )}
      {details.length > 0 && (
        <div className={layout === 'table' ? styles.table : styles.list}>
          {details.map((detail, index) => (
            <Row key={index} {...detail} />
          ))}
        </div>
      )}
    </div>
  )
}

function TableRow({ label, value, meta, tone }: TipDetail) {
  if (!label) return <span className={mergeClassNames(styles.wide, meta && styles.meta, tone)}>{value}</span>
  return (
    <>
      <span>{label}</span>
      <span className={mergeClassNames(styles.value, tone)}>{value}</span>
    </>
  )
}

const ListRow = ({ label, value, meta, tone, divider, parts }: TipDetail) => (
  <p className={mergeClassNames(meta && styles.meta, divider && styles.divided, tone)}>
    {parts?.map((part, index) => (
      <Fragment key={index}>
        {index > 0 && ' · '}
        {part}
      </Fragment>
    )) ?? (
      <>
        {label && `${label}: `}
        {value}
      </>
    )}
  </p>
)
