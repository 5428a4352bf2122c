/*
 * Draws the palette's rows and the groups that hold them. A row derives its DOM id from its value,
 * sends its title and match indices through the highlighter, and leaves selection to the command
 * list's item, which calls back when the row is chosen. A group takes finished rows as children
 * and adds a label and an optional heading around them.
 */
import type { ReactNode } from 'react'
import { CommandItem } from '#ui/components/surfaces/command-list.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { highlightSegments } from '../ranking/highlight.ts'
import styles from './palette.module.css'

interface PaletteRowProps {
  /** Unique in the list, and the same while the row stands for the same thing. */
  value: string
  icon?: ReactNode
  title: string
  indices?: readonly number[]
  detail?: ReactNode
  /** At the end of the words. */
  trailing?: ReactNode
  controls?: ReactNode
  onChoose: () => void
}

/**
 * Code that compares a row with the highlighted id must build the id here too: "task:7" becomes
 * "palette:task:7".
 */
export const rowId = (value: string): string => `palette:${value}`

export const PaletteRow = ({
  value,
  icon,
  title,
  indices = [],
  detail,
  trailing,
  controls,
  onChoose,
}: PaletteRowProps) => (
  <CommandItem id={rowId(value)} className={styles.row!} controls={controls} onSelect={onChoose}>
    {icon}
    <span className={styles.words}>
      <span className={styles.title}>
        <MatchedText text={title} indices={indices} />
      </span>
      {detail && <span className={styles.detail}>{detail}</span>}
    </span>
    {trailing}
  </CommandItem>
)

/**
 * Unmatched runs stay plain strings, so only the marks need a key, and their position will do
 * since they hold no state.
 */
export const MatchedText = ({ text, indices }: { text: string; indices: readonly number[] }) =>
  highlightSegments(text, indices).map((run, index) => (run.matched ? <mark key={index}>{run.text}</mark> : run.text))

interface PaletteGroupProps {
  heading?: string | undefined
  /**
   * Drawn inside the heading, as is the count of further matches, so neither appears without one.
   */
  note?: string | undefined
  /** Matches that aren't shown. */
  more?: number
  children: ReactNode
}

export function PaletteGroup({ heading, note, more = 0, children }: PaletteGroupProps) {
  const t = useTranslation()
  return (
    <div role="group" aria-label={heading} className={styles.group}>
      {heading && (
        <div aria-hidden className={styles.heading}>
          {heading}
          {note && <span>{note}</span>}
          {more > 0 && <span className={styles.more}>{t('goToAll.more', { count: more })}</span>}
        </div>
      )}
      {children}
    </div>
  )
}
