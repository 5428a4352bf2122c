/*
 * Offers what can be done with one automation: edit it, check it now, pause or resume it, and
 * delete it. Editing and checking are handed to the parent through callbacks, while the other
 * changes go from here to the client through one shared mutation. Choosing to delete only opens a
 * dialog, and the deletion is sent once that is confirmed.
 */
import { Ellipsis } from 'lucide-react'
import { useState } from 'react'
import type { AiTrigger } from '#common/automations/automation.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { taskAction } from '#ui/work/tasks/task-action.ts'
import { automationName } from '../data/triggers.ts'

/**
 * Each value of `change` is the name of a method on `aiTriggers`, which is called by that name
 * below. A new value therefore needs a client method that takes just the id.
 */
type Change = { id: string; change: 'enableTrigger' | 'disableTrigger' | 'deleteTrigger' }

const useAutomationChange = taskAction<Change, AiTrigger | void>(
  'automations.actions.failed',
  ({ aiTriggers }, { id, change }) => aiTriggers[change](id),
)

interface AutomationMenuProps {
  trigger: AiTrigger
  /**
   * The tree sets this while any automation is being checked, not just this one, so a second check
   * can't be started from another menu.
   */
  isChecking: boolean
  onCheck: (trigger: AiTrigger) => void
  onEdit: (trigger: AiTrigger) => void
}

export function AutomationMenu({ trigger, isChecking, onCheck, onEdit }: AutomationMenuProps) {
  const t = useTranslation()
  // Held here because the dialog stands beside the menu, not inside it. It goes back to false once
  // the deletion has settled, so the dialog closes after a failure as well.
  const [asksToDelete, setAsksToDelete] = useState(false)
  // One mutation serves all three changes, so the dialog also shows as pending while a pause or
  // resume is under way.
  const change = useAutomationChange()
  // `provider` changes only the wording: a schedule is said to run now and others to check now,
  // but both call `onCheck`.
  const { id, enabled, provider } = trigger
  const name = automationName(trigger)
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton label={t('automations.actions.label', { name })}>
            <Ellipsis />
          </IconButton>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuItem onSelect={() => onEdit(trigger)}>{t('automations.actions.edit')}</DropdownMenuItem>
          <DropdownMenuItem disabled={isChecking} onSelect={() => onCheck(trigger)}>
            {t(provider === 'schedule' ? 'automations.actions.runNow' : 'automations.actions.checkNow')}
          </DropdownMenuItem>
          <DropdownMenuItem
            onSelect={() => change.mutate({ id, change: enabled ? 'disableTrigger' : 'enableTrigger' })}
          >
            {t(enabled ? 'automations.actions.pause' : 'automations.actions.resume')}
          </DropdownMenuItem>
          <DropdownMenuSeparator />
          <DropdownMenuItem variant="destructive" onSelect={() => setAsksToDelete(true)}>
            {t('automations.actions.delete')}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <ConfirmDialog
        open={asksToDelete}
        destructive
        title={t('automations.delete.title', { name })}
        description={t('automations.delete.body')}
        confirmLabel={t('common.delete')}
        pending={change.isPending}
        onConfirm={() => change.mutate({ id, change: 'deleteTrigger' }, { onSettled: () => setAsksToDelete(false) })}
        onClose={() => setAsksToDelete(false)}
      />
    </>
  )
}
