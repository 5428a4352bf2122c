import type { BusyTerminal } from '#common/terminal/calls.ts'
import { DialogWarning } from '#ui/components/primitives/dialog/dialog.tsx'
import { nameSome } from '#ui/foundation/helpers/name-some.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

/** Names what runs in terminals and ends with what the person is about to remove. */
export function EndingPrograms({ terminals }: { terminals: readonly BusyTerminal[] }) {
  const t = useTranslation()
  if (terminals.length === 0) return null
  const names = terminals.map(({ command, label }) => command ?? label)
  return (
    <DialogWarning role="status">
      <span>{t('taskCleanup.programs', { count: terminals.length, names: nameSome(t, names) })}</span>
    </DialogWarning>
  )
}
