/*
 * Draws the rows between two texts of a note, with each gap as a button that gives way to its
 * hidden lines when pressed. Which gaps are open is remembered by their index in the rows. Where
 * an actor is known for a row's item, the line gets a tooltip that names them.
 */
import { Fragment, useLayoutEffect, useRef, useState } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { actorLabelText, type DisplayActor } from './actors.ts'
import type { ChangeRow } from './change-rows.ts'
import styles from './history.module.css'

interface NoteChangeRowsProps {
  rows: readonly ChangeRow[]
  /** Who has ticked a row, by its item. */
  tickedBy?: ReadonlyMap<string, DisplayActor>
}

/** The lines of a note that differ, with a few others around each. */
export function NoteChangeRows({ rows, tickedBy }: NoteChangeRowsProps) {
  const t = useTranslation()
  const [opened, setOpened] = useState<ReadonlySet<number>>(new Set())
  // `every` also holds for an empty list, so two empty texts get this message as well.
  if (rows.every(({ kind }) => kind === 'context' || kind === 'gap')) {
    return <p className={styles.unchanged}>{t('taskDetail.note.changes.none')}</p>
  }
  return (
    <div className={styles.changes}>
      {rows.map((row, index) => {
        // oxlint-disable react/no-array-index-key -- rows have no other identity, and a change of the texts draws all anew
        if (row.kind !== 'gap')
          return <ChangeLine key={index} row={row} actor={'item' in row ? tickedBy?.get(row.item) : undefined} />
        // The key is the same as the button's, but the component differs, so React mounts it anew
        // and its focus effect runs.
        if (opened.has(index)) return <OpenedGap key={index} lines={row.lines} />
        return (
          <button
            key={index}
            type="button"
            className={styles.gap}
            onClick={() => setOpened(new Set(opened).add(index))}
          >
            {t('taskDetail.note.changes.gap', { count: row.lines.length })}
          </button>
        )
        // oxlint-enable react/no-array-index-key
      })}
    </div>
  )
}

function OpenedGap({ lines }: { lines: readonly string[] }) {
  const first = useRef<HTMLDivElement>(null)
  // The pressed button has just left the page and would take the focus with it. The wrapper
  // receives it instead, before the next paint; its `tabIndex` of -1 allows that without adding a
  // stop for the Tab key.
  useLayoutEffect(() => first.current?.focus(), [])
  return (
    <div ref={first} tabIndex={-1}>
      {lines.map((text, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- lines may be alike, and stay as they are
        <Fragment key={index}>
          <ChangeLine row={{ kind: 'context', text }} />
        </Fragment>
      ))}
    </div>
  )
}

/**
 * Signs for the eye only, hidden from screen readers, which get a translated word for each kind
 * but `context`.
 */
const marks = { context: ' ', added: '+', removed: '−', ticked: '✓', unticked: '○' } as const

function ChangeLine({ row, actor }: { row: Exclude<ChangeRow, { kind: 'gap' }>; actor?: DisplayActor | undefined }) {
  const t = useTranslation()
  const { kind, text } = row
  // `kind` picks the class, the mark and the message, so a new kind of row needs all three. An
  // empty text is drawn as a zero-width space, which keeps the line from collapsing.
  const line = (
    <div className={mergeClassNames(styles.line, styles[kind])}>
      <span aria-hidden className={styles.mark}>
        {marks[kind]}
      </span>
      {kind !== 'context' && <VisuallyHidden>{t(`taskDetail.note.changes.${kind}`)}</VisuallyHidden>}
      <span>{text || '\u200B'}</span>
    </div>
  )
  if (!actor) return line
  return (
    <Tooltip>
      <TooltipTrigger asChild>{line}</TooltipTrigger>
      <TooltipContent>{actorLabelText(t, actor)}</TooltipContent>
    </Tooltip>
  )
}
