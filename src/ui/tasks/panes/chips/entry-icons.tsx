/*
 * Draws the kinds of things that a task holds as a stack of small icons, each with a badge for
 * count and state. The surface behind the stack travels by context, so that a badge deep inside
 * can match it.
 */
import { createContext, use } from 'react'
import { ResourceKindIcon, type ResourceIconKind } from '#ui/work/rows/resource-icons.tsx'
import { isMergedEntry, type SummaryEntry } from './entry-summary.ts'
import styles from './chips.module.css'

type Surface = 'raised' | 'canvas'
/** What a badge says by its colour. */
type Fill = NonNullable<SummaryEntry['decision']> | 'changes' | 'merged' | undefined

/** On what the badges lie, whose colour is around them. */
const SurfaceContext = createContext<Surface>('raised')

/**
 * One badge has one colour, so the states are ranked: a review decision, then changes, then
 * merged. A merged entry that has changes is coloured as `changes`.
 */
const fillOf = (entry: SummaryEntry): Fill =>
  entry.decision ?? (entry.hasChanges ? 'changes' : isMergedEntry(entry) ? 'merged' : undefined)

/**
 * Used outside an `EntryIconStack`, the badge takes the context's default, `raised`.
 */
export const CountBadge = ({ count, fill }: { count: number; fill: Fill }) => (
  <span data-surface={use(SurfaceContext)} data-fill={fill} className={styles.count}>
    {count}
  </span>
)

/**
 * A number appears from 2 upwards. A single thing gets a dot, and only if there is a state to
 * tell; a count of 0 leaves the bare icon.
 */
function BadgedIcon({ kind, count, fill }: { kind: ResourceIconKind; count: number; fill: Fill }) {
  const surface = use(SurfaceContext)
  return (
    <span className={styles.entry}>
      <ResourceKindIcon kind={kind} size={16} />
      {count > 1 && <CountBadge count={count} fill={fill} />}
      {count === 1 && fill && <span data-surface={surface} data-fill={fill} className={styles.dot} />}
    </span>
  )
}

const EntryIcon = ({ entry }: { entry: SummaryEntry }) => (
  <BadgedIcon kind={entry.kind === 'link' ? 'url' : entry.kind} count={entry.count} fill={fillOf(entry)} />
)

interface EntryIconStackProps {
  entries: readonly SummaryEntry[]
  surface?: Surface
}

/**
 * The kind serves as the React key, so `entries` may hold each kind once at most. The stack is
 * hidden from screen readers, so the words must come from elsewhere.
 */
export const EntryIconStack = ({ entries, surface = 'raised' }: EntryIconStackProps) => (
  <SurfaceContext value={surface}>
    <span aria-hidden className={styles.stack}>
      {entries.map((entry) => (
        <EntryIcon key={entry.kind} entry={entry} />
      ))}
    </span>
  </SurfaceContext>
)
