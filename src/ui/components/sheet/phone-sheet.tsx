/*
 * Supplies two presentational pieces for a phone's bottom sheet: a frame with grabber, title and
 * scrolling body, and a button row that stands for one target. Neither keeps state of its own. The
 * caller holds `open` and decides which row is current, and taps and close requests come back to
 * it through the callbacks.
 */
import { Folder, GitBranch } from 'lucide-react'
import type { ReactNode } from 'react'
import { DialogTitle } from '../primitives/dialog/dialog.tsx'
import { Sheet, SheetBody, SheetContent, SheetGrabber, SheetHeader } from './sheet.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './phone.module.css'

interface PhoneSheetProps {
  open: boolean
  /**
   * A press on the grabber and a finished downward drag both arrive here as `false`. The sheet
   * goes only once the caller passes that back as `open`.
   */
  onOpenChange: (open: boolean) => void
  title: string
  children: ReactNode
}

/** Comes from the bottom, and gives the focus back where it was when it goes. */
export function PhoneSheet({ open, onOpenChange, title, children }: PhoneSheetProps) {
  const t = useTranslation()
  return (
    <Sheet open={open} onOpenChange={onOpenChange}>
      <SheetContent side="bottom" height="75dvh" aria-describedby={undefined}>
        <SheetGrabber label={t('common.close')} />
        <SheetHeader>
          <DialogTitle>{title}</DialogTitle>
        </SheetHeader>
        <SheetBody>{children}</SheetBody>
      </SheetContent>
    </Sheet>
  )
}

interface TerminalTargetRowProps {
  target: { isFolder: boolean; label: string; repoName: string }
  showsRepository: boolean
  isCurrent: boolean
  onPick: () => void
}

/** A place in which a new terminal can open. */
export function TerminalTargetRow({ target, showsRepository, isCurrent, onPick }: TerminalTargetRowProps) {
  const t = useTranslation()
  // The capital letter matters: JSX would take a lower-case name for an HTML tag.
  const Icon = target.isFolder ? Folder : GitBranch
  return (
    <button type="button" className={styles.row} onClick={onPick}>
      <Icon aria-hidden size={18} />
      <span className={styles.rowText}>
        <span className={styles.rowName}>{target.label}</span>
        {showsRepository && <span className={styles.rowDetail}>{target.repoName}</span>}
      </span>
      {isCurrent && <span className={styles.tag}>{t('taskDetail.phone.terminalTargetCurrent')}</span>}
    </button>
  )
}
