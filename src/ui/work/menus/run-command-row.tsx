/*
 * Shows one of a repository's saved commands as a pinnable menu row, where being pinned means
 * being the default. The row keeps no state: running and editing go to the caller's callbacks, and
 * pinning passes the command's id to `setDefault`, while unpinning needs no id.
 */
import { Play } from 'lucide-react'
import type { ComponentType } from 'react'
import type { RepoCommand } from '#common/repositories/commands.ts'
import type { MenuItemProps } from '#ui/components/menus/menu-parts.tsx'
import { PinnableItem } from '#ui/components/menus/pinnable-item.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { RunCommands } from './run-commands.ts'

interface RunCommandRowProps extends Pick<RunCommands, 'setDefault' | 'unsetDefault'> {
  Item: ComponentType<MenuItemProps>
  cmd: RepoCommand
  onRun: () => void
  onEdit: () => void
  /** The command is the repository's default. */
  isPinned: boolean
}

export function RunCommandRow({ Item, cmd, onRun, onEdit, isPinned, setDefault, unsetDefault }: RunCommandRowProps) {
  const t = useTranslation()
  // A command without a name is shown by its command text, which then also goes into the label of
  // the edit button.
  const name = cmd.name || cmd.command
  return (
    <PinnableItem
      Item={Item}
      icon={Play}
      onSelect={onRun}
      isPinned={isPinned}
      pinnedDescription={t('runCommand.isDefault')}
      pinLabel={t('runCommand.setDefault')}
      unpinLabel={t('runCommand.unsetDefault')}
      onPin={() => setDefault(cmd.id)}
      onUnpin={unsetDefault}
      edit={{ label: t('runCommand.editAria', { name }), onSelect: onEdit }}
    >
      {name}
    </PinnableItem>
  )
}
