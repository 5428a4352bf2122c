/*
 * Asks for confirmation before an account switches between shared and isolated history. The
 * current mode gives the opposite one as the target, and the target selects the title, the button
 * text and the points listed. The dialog stays open while the change runs and closes on success;
 * after a failure it remains for another try.
 */
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../agents.module.css'
import { useAccountChange } from './use-account-change.ts'

interface HistoryModeDialogProps {
  account: ListedAgentAccount
  /** The agent shares its history in the program's own folder. */
  inPlace: boolean
  onClose: () => void
}

/**
 * Keyed by the mode being switched to, not the current one. `inPlace` replaces `lines` as a whole,
 * so a point that holds in both cases, such as the first for `isolated`, is repeated. `as const`
 * keeps the keys as literal types, which lets `t` check them.
 */
const texts = {
  shared: {
    title: 'settings.agents.historyModeConfirmSharedTitle',
    confirm: 'settings.agents.historyModeConfirmShared',
    lines: ['settings.agents.historyModeConfirmSharedLine1', 'settings.agents.historyModeConfirmSharedLine2'],
    inPlace: [
      'settings.agents.historyModeConfirmSharedInPlaceLine1',
      'settings.agents.historyModeConfirmSharedInPlaceLine2',
    ],
  },
  isolated: {
    title: 'settings.agents.historyModeConfirmIsolatedTitle',
    confirm: 'settings.agents.historyModeConfirmIsolated',
    lines: ['settings.agents.historyModeConfirmIsolatedLine1', 'settings.agents.historyModeConfirmIsolatedLine2'],
    inPlace: [
      'settings.agents.historyModeConfirmIsolatedLine1',
      'settings.agents.historyModeConfirmIsolatedInPlaceLine2',
    ],
  },
} as const

/** Before an account gets the conversations of the program's own login, or its own again. */
export function HistoryModeDialog({ account: { historyMode, id }, inPlace, onClose }: HistoryModeDialogProps) {
  const t = useTranslation()
  const { isPending, mutate } = useAccountChange()
  // Any mode other than 'shared' leads to 'shared'.
  const target = historyMode === 'shared' ? 'isolated' : 'shared'
  // `lines` is the rest of the entry, an object that holds both lists of points, and one is picked
  // below according to `inPlace`.
  const { title, confirm, ...lines } = texts[target]
  return (
    <ConfirmDialog
      open
      pending={isPending}
      title={t(title)}
      description={
        // A description is a paragraph, which can't hold a list.
        <span role="list" className={styles.bullets}>
          {lines[inPlace ? 'inPlace' : 'lines'].map((line) => (
            <span key={line} role="listitem">
              {t(line)}
            </span>
          ))}
        </span>
      }
      confirmLabel={t(confirm)}
      onConfirm={() => mutate((agent) => agent.setClaudeAccountHistoryMode(id, target), { onSuccess: onClose })}
      onClose={onClose}
    />
  )
}
