/*
 * Lists a repository's saved commands as rows that can be run, edited or pinned, followed by links
 * to create and manage commands in the settings. Running is left to the caller: a row only passes
 * on a request that joins the repository, the command and the worktree. The three settings links
 * differ only in the place they ask for: one command, a new one, or the whole list.
 */
import { useRouter } from '@tanstack/react-router'
import { Plus, Settings2 } from 'lucide-react'
import type { ComponentType } from 'react'
import type { CommandRunRequest } from '#common/repositories/commands.ts'
import { DropdownMenuItem, DropdownMenuSeparator } from '#ui/components/menus/dropdown-menu.tsx'
import type { MenuItemProps } from '#ui/components/menus/menu-parts.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { openSettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { RunCommandRow } from '../run-command-row.tsx'
import { commandsPlace, newCommand, useRunCommands } from '../run-commands.ts'

interface RunCommandEntriesProps {
  repoId: string
  worktreePath: string
  onRun: (request: CommandRunRequest) => void
  /**
   * The menu parts can be replaced so that the same entries fit another kind of menu; without
   * them, those of a dropdown menu are used.
   */
  item?: ComponentType<MenuItemProps>
  separator?: ComponentType
}

/** The commands saved with the repository that can be run in this worktree. */
export function RunCommandEntries(props: RunCommandEntriesProps) {
  const { repoId, worktreePath, onRun } = props
  const { item: Item = DropdownMenuItem, separator: Separator = DropdownMenuSeparator } = props
  const t = useTranslation()
  const router = useRouter()
  // While the list is empty, one disabled row explains why: an error's message comes first, then
  // loading, then that there are no commands yet. An error isn't shown here while there are
  // commands to list.
  const { commands, isLoading, error, pinnedCommandId, setDefault, unsetDefault } = useRunCommands(repoId)
  return (
    <>
      {commands.length === 0 && (
        <Item disabled>{error?.message ?? t(isLoading ? 'common.loading' : 'runCommand.noneYet')}</Item>
      )}
      {commands.map((cmd) => (
        <RunCommandRow
          key={cmd.id}
          Item={Item}
          cmd={cmd}
          onRun={() => onRun({ repoId, commandId: cmd.id, worktreePath })}
          onEdit={() => void openSettingsPlace(router, { href: commandsPlace(repoId, cmd.id) })}
          isPinned={cmd.id === pinnedCommandId}
          setDefault={setDefault}
          unsetDefault={unsetDefault}
        />
      ))}
      <Separator />
      <Item handsOffFocus onSelect={() => void openSettingsPlace(router, { href: commandsPlace(repoId, newCommand) })}>
        <Plus aria-hidden className={iconClass()} />
        {t('runCommand.createCommand')}
      </Item>
      <Item handsOffFocus onSelect={() => void openSettingsPlace(router, { href: commandsPlace(repoId) })}>
        <Settings2 aria-hidden className={iconClass()} />
        {t('runCommand.manageCommands')}
      </Item>
    </>
  )
}
