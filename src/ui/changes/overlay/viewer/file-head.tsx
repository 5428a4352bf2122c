/*
 * Draws the row above one file of the stack: the toggle, the status, the path, notes on the file
 * and marks for its state. It holds no state: everything shown comes from the props, and toggling
 * and retrying go back out through callbacks. The toggle can be reached in two ways, by the button
 * and by a listener set on the row's own element.
 */
import { ChevronDown, ChevronRight } from 'lucide-react'
import { useEffect, useEffectEvent, useRef } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LineDelta } from '#ui/components/primitives/text/line-delta.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { onHeaderClick } from '#ui/changes/code/view/visible-lines.ts'
import { FilePath } from '#ui/changes/code/view/file-path.tsx'
import {
  ConflictedMark,
  FailedReadMark,
  LoadingMark,
  ReadOnlyBadge,
  UnsavedMark,
} from '#ui/changes/files/pane/file-badges.tsx'
import type { ReadOnlyReason } from '#ui/changes/files/pane/read-only-reason.ts'
import { StatusGlyph } from '#ui/changes/tree/view/status-glyph.tsx'
import { describeFile } from './file-notes.ts'
import styles from './viewer.module.css'
import { isLineless, type StackFile } from './use-stack-files.ts'

interface FileHeadProps {
  /**
   * Its diff and contents may still be absent; the row is there from the start, so path and status
   * can be shown before anything is read.
   */
  file: StackFile
  isCollapsed: boolean
  isUnsaved: boolean
  isConflicted: boolean
  /** Why the file can't be edited here, as far as that is known. */
  readOnlyReason: ReadOnlyReason | undefined
  onToggle: () => void
  onRetry: () => void
}

/** Stands above each file of the stack, and stays while its lines are scrolled. */
export function FileHead(props: FileHeadProps) {
  const { file, isCollapsed, isUnsaved, isConflicted, readOnlyReason, onToggle, onRetry } = props
  const t = useTranslation()
  const { row, phase, diff, contents } = file
  const { path, status } = row
  const Chevron = isCollapsed ? ChevronRight : ChevronDown
  // Notes need the diff, so there are none until it has been read.
  const notes = diff ? describeFile(t, diff, contents) : []
  const head = useRef<HTMLDivElement>(null)
  // Always calls the latest onToggle, although the listener is set just once. A plain closure
  // would go on calling the one from the first render.
  const toggle = useEffectEvent(onToggle)
  // The empty list sets the listener on mount alone, and what onHeaderClick returns serves React
  // as the cleanup.
  useEffect(() => (head.current ? onHeaderClick(head.current, () => toggle()) : undefined), [])
  return (
    <div ref={head} className={styles.head}>
      <Button
        variant="ghost"
        size="xs"
        iconOnly
        disabled={isLineless(file)}
        aria-expanded={!isCollapsed}
        aria-label={t(isCollapsed ? 'changesOverlay.expandFile' : 'changesOverlay.collapseFile', { path })}
        onClick={onToggle}
      >
        <Chevron aria-hidden className={iconClass('sm')} />
      </Button>
      <StatusGlyph status={status} />
      <FilePath path={path} />
      {row.oldPath !== undefined && row.oldPath !== path && <span className={styles.note}>← {row.oldPath}</span>}
      {notes.length > 0 && <span className={styles.note}>{notes.join(' · ')}</span>}
      <span className={styles.marks}>
        {readOnlyReason && <ReadOnlyBadge reason={readOnlyReason} />}
        {isConflicted && <ConflictedMark />}
        {isUnsaved && <UnsavedMark />}
        {phase === 'loading' && <LoadingMark />}
        {phase === 'failed' && <FailedReadMark path={path} isReading={false} onRetry={onRetry} />}
        <LineDelta
          additions={row.additions ?? diff?.additions ?? 0}
          deletions={row.deletions ?? diff?.deletions ?? 0}
        />
      </span>
    </div>
  )
}
