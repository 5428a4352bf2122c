/*
 * Asks before a tab is deleted and then moves the focus to its neighbour. The neighbour's id is
 * noted on confirming, while `tabs` still has the deleted one, and used when the dialog gives up
 * the focus.
 */
import { useRef } from 'react'
import type { DashboardView } from '#common/tasks/organising.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

interface DeleteTabDialogProps {
  /** Null while nobody asks to delete a tab. */
  deleting: DashboardView | null
  tabs: readonly DashboardView[]
  findTab: (tabId: string) => HTMLElement | null | undefined
  cancelDelete: () => void
  confirmDelete: (tab: DashboardView) => void
}

export function DeleteTabDialog({ deleting, tabs, findTab, cancelDelete, confirmDelete }: DeleteTabDialogProps) {
  const t = useTranslation()
  /** The neighbour of a tab that was just deleted: there the person goes on. */
  const neighbourId = useRef<string>(undefined)
  return (
    <ConfirmDialog
      open={deleting !== null}
      destructive
      title={t('dashboard.tabs.deleteTitle', { name: deleting?.name ?? '' })}
      description={t('dashboard.tabs.deleteDescription')}
      confirmLabel={t('dashboard.tabs.delete')}
      onConfirm={() => {
        if (!deleting) return
        const index = tabs.findIndex(({ id }) => id === deleting.id)
        // The next tab, else the one before: of a, b and c, deleting b leads to c and deleting c
        // to b. A lone tab has none.
        neighbourId.current = (tabs[index + 1] ?? tabs[index - 1])?.id
        confirmDelete(deleting)
      }}
      onClose={cancelDelete}
      onCloseAutoFocus={(event) => {
        const neighbour = neighbourId.current && findTab(neighbourId.current)
        // Cleared at each close, so that a later cancel doesn't jump to an old neighbour.
        neighbourId.current = undefined
        if (!neighbour) return
        // Keeps the dialog from placing the focus itself. Without a neighbour it does so as usual.
        event.preventDefault()
        neighbour.focus()
      }}
    />
  )
}
