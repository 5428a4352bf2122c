/*
 * Renders a split button that starts a repository's command in a worktree of a task. The play
 * button runs one command directly in the target worktree, and the menu beside it offers the
 * target's commands and a submenu for each other worktree. Every choice goes through the same
 * `run` function, which ties the request to a worktree and the task. `onRunStarted` is handed to
 * the hook that starts commands.
 */
import { useRouter } from '@tanstack/react-router'
import { ChevronDown, GitBranch, Play } from 'lucide-react'
import type { CommandRunRequest } from '#common/repositories/commands.ts'
import { baseName } from '#common/text/base-name.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTaskChangesWorktrees } from '#ui/changes/data/task-worktrees.ts'
import { openSettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useStartRepoCommand } from '#ui/session/terminal/list/terminal-actions.ts'
import { commandsPlace, newCommand, useRunCommands } from '#ui/work/menus/run-commands.ts'
import { RunCommandEntries } from '#ui/work/menus/deferred/run-command-entries.tsx'
import styles from './preview.module.css'

interface PreviewRunControlProps {
  taskId: string
  /** The path of the worktree that the panel means. */
  shownPath: string | undefined
  onRunStarted: (terminalId: string) => void
}

/** Runs what people keep with a repository, in the worktree that is shown or in another one of the task. */
export function PreviewRunControl({ taskId, shownPath, onRunStarted }: PreviewRunControlProps) {
  // A path that matches none of the worktrees, or no path at all, falls back to the first one. A
  // task without worktrees gets no control.
  const worktrees = useTaskChangesWorktrees(taskId)
  const target = worktrees.find(({ path }) => path === shownPath) ?? worktrees[0]
  return target && <WorktreeRunMenu {...{ taskId, target, worktrees, onRunStarted }} />
}

/**
 * Derived from the hook's result, so it follows any change to what that hook returns.
 */
type Worktree = ReturnType<typeof useTaskChangesWorktrees>[number]

interface WorktreeRunMenuProps extends Omit<PreviewRunControlProps, 'shownPath'> {
  target: Worktree
  worktrees: readonly Worktree[]
}

function WorktreeRunMenu({ taskId, target, worktrees, onRunStarted }: WorktreeRunMenuProps) {
  const t = useTranslation()
  const router = useRouter()
  // Read for the target's repository only. Other worktrees may belong to other repositories, so
  // their submenus are given their own `repoId`.
  const { commands, pinnedCommandId } = useRunCommands(target.repoId)
  const { start, isPending } = useStartRepoCommand(onRunStarted)
  // `worktreeId` and `taskId` come after the spread, so they win over fields of the same name in
  // the request.
  const run = ({ worktreeId }: Worktree, request: CommandRunRequest) => void start({ ...request, worktreeId, taskId })
  // The pinned command, or the first one if none is pinned or the pinned id is no longer in the
  // list. It is undefined when the repository has no commands, and the play button then serves to
  // create one.
  const first = commands.find(({ id }) => id === pinnedCommandId) ?? commands[0]
  // Comparing by reference works because `target` was taken from this same array. With worktrees
  // a, b and c and b as the target, a and c remain.
  const others = worktrees.filter((worktree) => worktree !== target)
  const { repoId, path } = target
  return (
    <span className={styles.split}>
      <IconButton
        size="xs"
        label={first ? `${t('runCommand.label')}: ${first.name || first.command}` : t('runCommand.createCommand')}
        disabled={isPending}
        onClick={() => {
          // The button's label makes the same distinction, so both must change together: it names
          // the command that will run, or says that one will be created.
          if (first) run(target, { repoId, commandId: first.id, worktreePath: path })
          else void openSettingsPlace(router, { href: commandsPlace(repoId, newCommand) })
        }}
      >
        <Play aria-hidden />
      </IconButton>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton size="xs" label={t('dashboard.preview.run.more')}>
            <ChevronDown aria-hidden />
          </IconButton>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <OtherWorktreesRunSection others={others} onRun={run} />
          <RunCommandEntries repoId={repoId} worktreePath={path} onRun={(request) => run(target, request)} />
        </DropdownMenuContent>
      </DropdownMenu>
    </span>
  )
}

interface OtherWorktreesRunSectionProps {
  others: readonly Worktree[]
  /**
   * Gets the worktree along with the request, because one handler serves all the submenus.
   */
  onRun: (worktree: Worktree, request: CommandRunRequest) => void
}

function OtherWorktreesRunSection({ others, onRun }: OtherWorktreesRunSectionProps) {
  const t = useTranslation()
  // Leaves out the label and the separator too, so the menu starts directly with the target's
  // commands. Otherwise each worktree goes by its branch, or by the base name of its path if it
  // has none.
  if (others.length === 0) return null
  return (
    <>
      <DropdownMenuLabel>{t('dashboard.preview.run.otherWorktrees')}</DropdownMenuLabel>
      {others.map((other) => (
        <DropdownMenuSub key={other.worktreeId}>
          <DropdownMenuSubTrigger>
            <GitBranch aria-hidden className={iconClass()} />
            {other.branch ?? baseName(other.path)}
          </DropdownMenuSubTrigger>
          <DropdownMenuSubContent>
            <RunCommandEntries
              repoId={other.repoId}
              worktreePath={other.path}
              onRun={(request) => onRun(other, request)}
            />
          </DropdownMenuSubContent>
        </DropdownMenuSub>
      ))}
      <DropdownMenuSeparator />
    </>
  )
}
