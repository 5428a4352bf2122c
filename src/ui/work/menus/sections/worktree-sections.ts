/*
 * Builds the menu of a git worktree as a list of sections, holding the entries that the page's
 * callbacks allow. Control enters at worktreeMenuSections, which puts the caller's lead entries
 * first, works out why detaching or deleting is locked, and then chooses by goneAt between the
 * full menu and a short one for a vanished folder. Both menus share the entries for copying the
 * branch and for detaching. Nothing is kept between calls, so a change in callbacks, session
 * counts or branch shows only in a newly built menu.
 */
import {
  GitBranch,
  GitPullRequest,
  MessageSquarePlus,
  Play,
  RefreshCw,
  SquareTerminal,
  Trash2,
  Unlink,
} from 'lucide-react'
import type { CommandRunRequest } from '#common/repositories/commands.ts'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { entriesOf, type MenuEntry, type MenuSection } from '../menu-section.ts'
import { copyPathEntry, openInEntry } from './path-entries.ts'

/** What the page can do with a worktree. An entry without its callback is absent. */
export interface WorktreeActions {
  onDetach: (worktree: WorktreeResource) => void
  /**
   * Asked only for a worktree whose folder is gone; false leaves the entry out instead of locking
   * it.
   */
  canRecreate: (worktree: WorktreeResource) => boolean
  onRecreate: (worktree: WorktreeResource) => void
  onDelete?: ((worktree: WorktreeResource) => void) | undefined
  onOpenTerminal?: ((worktree: WorktreeResource) => void) | undefined
  onRunCommand?: ((worktree: WorktreeResource, request: CommandRunRequest) => void) | undefined
  /** Continues or aborts a rebase, merge, cherry-pick or revert that git has paused. Give both or none. */
  onContinueOperation?: ((worktree: WorktreeResource) => void) | undefined
  onAbortOperation?: ((worktree: WorktreeResource, restoreFocus: () => void) => void) | undefined
  /** Pushes or publishes the branch. */
  onPush?: ((worktree: WorktreeResource) => void) | undefined
  /**
   * Also decides whether the entry that compares with the target is there, although that entry
   * gets no callback.
   */
  onSeeNewOnTarget?: ((worktree: WorktreeResource) => void) | undefined
  /** Updates the branch from its merge target. */
  onUpdate?: ((worktree: WorktreeResource, mode: 'rebase' | 'merge') => void) | undefined
  /** The page runs on the worktree's computer, and can open its applications. */
  opensOutside: boolean
}

export interface WorktreeMenuContext {
  /** Missing where a worktree can only be opened. */
  worktreeActions?: WorktreeActions | undefined
  /** How many sessions run in the worktree: those of this task, and all of them. */
  rootedSessionOwnCount: number
  /**
   * The own count locks detaching, and this one locks deletion. With 0 own sessions and 2 in all,
   * detaching has no lock reason while deletion is locked with a count of 2.
   */
  rootedSessionCount: number
  /**
   * Wins over the branch in the worktree's record; null and undefined fall back to that one. The
   * menu of a vanished worktree ignores it.
   */
  currentWorktreeBranch?: string | null | undefined
  /** Starts a session in the worktree. */
  onWorktreeStart?: ((worktree: WorktreeResource) => void) | undefined
  onOpenPullRequest?: (() => void) | undefined
  copyShortcut?: boolean
}

/**
 * The menu of a worktree. `lead` holds the entries that the surrounding view adds at the top, such as where to open it.
 */
export function worktreeMenuSections(
  t: Translator,
  worktree: WorktreeResource,
  context: WorktreeMenuContext,
  lead: readonly MenuEntry[],
): MenuSection[] {
  const { worktreeActions: actions, rootedSessionCount, rootedSessionOwnCount } = context
  const leadSection = { id: 'wt-lead', items: lead }
  // Without actions the other callbacks in the context have no effect either: neither a session
  // start nor a pull request is offered.
  if (!actions) return [leadSection]
  // A count of 0 gives undefined, which means no lock. The entry stays in the menu either way,
  // with the reason attached.
  const detachLock =
    rootedSessionOwnCount > 0 ? t('taskDetail.inUse.detachWorktree', { count: rootedSessionOwnCount }) : undefined
  const deleteLock =
    rootedSessionCount > 0 ? t('taskDetail.inUse.deleteWorktree', { count: rootedSessionCount }) : undefined
  if (worktree.goneAt === null) {
    return [leadSection, ...worktreeFullMenuSections(t, worktree, { ...context, actions, detachLock, deleteLock })]
  }
  return [
    leadSection,
    ...goneWorktreeSections(t, worktree, {
      onDetach: () => actions.onDetach(worktree),
      detachLock,
      onRecreate: actions.canRecreate(worktree) ? actions.onRecreate : undefined,
    }),
  ]
}

interface GoneWorktreeOptions {
  onDetach: () => void
  detachLock: string | undefined
  onRecreate: ((worktree: WorktreeResource) => void) | undefined
}

/** The menu of a worktree whose folder no longer exists. */
export function goneWorktreeSections(
  t: Translator,
  worktree: WorktreeResource,
  { onDetach, detachLock, onRecreate }: GoneWorktreeOptions,
): MenuSection[] {
  // Recreating needs the old path and something to start from: a branch, or else a base. With a
  // path, a base and a null branch, the entry for recreating appears but the one for copying the
  // branch doesn't; with branch and base both null, only the detach entry is left.
  const { branch, base, path } = worktree
  return [
    { id: 'wt-copy', items: entriesOf(branch !== null && copyBranchEntry(t, branch)) },
    {
      id: 'wt-recovery',
      items: entriesOf(
        onRecreate &&
          path !== null &&
          (branch !== null || base !== null) && {
            id: 'recreate-worktree',
            type: 'action',
            label: t('taskDetail.worktree.recreate'),
            icon: RefreshCw,
            onSelect: () => onRecreate(worktree),
          },
      ),
    },
    { id: 'wt-remove', items: [detachEntry(t, onDetach, detachLock)] },
  ]
}

interface FullMenuOptions extends WorktreeMenuContext {
  actions: WorktreeActions
  detachLock: string | undefined
  deleteLock: string | undefined
}

/**
 * Returns its six sections in a fixed order, even those that end up without items. With a null
 * path the operation, start, sync and update sections are empty, while copying the branch, opening
 * the pull request, detaching and deleting remain as far as their own conditions allow.
 */
function worktreeFullMenuSections(t: Translator, worktree: WorktreeResource, options: FullMenuOptions): MenuSection[] {
  const { actions, detachLock, deleteLock, onWorktreeStart, onOpenPullRequest, copyShortcut = false } = options
  const { path, isMain, repo } = worktree
  const branch = options.currentWorktreeBranch ?? worktree.branch
  // Taken out into constants, so that a callback found to be defined by the checks below is still
  // known to be defined inside the closures that call it later.
  const { onAbortOperation, onContinueOperation, onDelete, onOpenTerminal, onRunCommand } = actions
  const { onPush, onSeeNewOnTarget, onUpdate } = actions
  // Calls the given function only when there is a path, so the entries inside can use it as a
  // plain string. Their path parameter hides the nullable one outside.
  const inFolder = (entries: (path: string) => readonly (MenuEntry | false | undefined)[]) =>
    path === null ? [] : entriesOf(...entries(path))
  return [
    {
      id: 'wt-operation',
      items: inFolder((path) => [
        onContinueOperation &&
          onAbortOperation && {
            id: 'paused-operation',
            type: 'worktree-operation',
            path,
            onContinue: () => onContinueOperation(worktree),
            // The function restoreFocus comes from whatever runs the entry and is passed on
            // unchanged; this code never calls it.
            onAbort: (restoreFocus) => onAbortOperation(worktree, restoreFocus),
          },
      ]),
    },
    {
      id: 'wt-start',
      items: inFolder((path) => [
        onWorktreeStart && {
          id: 'new-session',
          type: 'action',
          label: t('taskDetail.action.newSessionHere'),
          icon: MessageSquarePlus,
          onSelect: () => onWorktreeStart(worktree),
        },
        onOpenTerminal && {
          id: 'open-terminal',
          type: 'action',
          label: t('taskDetail.terminals.open'),
          icon: SquareTerminal,
          onSelect: () => onOpenTerminal(worktree),
        },
        onRunCommand && {
          id: 'run-command',
          type: 'submenu',
          label: t('runCommand.title'),
          icon: Play,
          content: {
            kind: 'run-command',
            repoId: repo.id,
            worktreePath: path,
            onRun: (request) => onRunCommand(worktree, request),
          },
        },
        actions.opensOutside && openInEntry(t, path),
      ]),
    },
    {
      id: 'wt-sync',
      items: inFolder((path) => [
        onPush && { id: 'worktree-sync', type: 'worktree-sync', path, onPush: () => onPush(worktree) },
      ]),
    },
    {
      id: 'wt-update',
      items: inFolder((path) =>
        (['rebase', 'merge'] as const).map(
          (mode) =>
            onUpdate && {
              id: `update-${mode}`,
              type: 'target-update',
              path,
              mode,
              // Created once for each mode, so one onUpdate gives two entries, update-rebase and
              // update-merge, and without it both are absent.
              onSelect: () => onUpdate(worktree, mode),
            },
        ),
      ),
    },
    {
      id: 'wt-copy',
      items: entriesOf(
        // The two entries about the target each end in a separator of their own.
        path !== null &&
          onSeeNewOnTarget && {
            id: 'target-new',
            type: 'target-new',
            path,
            onSelect: () => onSeeNewOnTarget(worktree),
          },
        path !== null && onSeeNewOnTarget && { id: 'target-compare', type: 'target-compare', path },
        onOpenPullRequest && {
          id: 'open-pull-request',
          type: 'action',
          label: t('taskDetail.action.openPullRequest'),
          icon: GitPullRequest,
          onSelect: onOpenPullRequest,
        },
        branch !== null && copyBranchEntry(t, branch),
        path !== null && copyPathEntry(t, path, copyShortcut),
      ),
    },
    {
      id: 'wt-remove',
      items: entriesOf(
        detachEntry(t, () => actions.onDetach(worktree), detachLock),
        !isMain &&
          onDelete && {
            id: 'delete-worktree',
            type: 'action',
            label: t('taskDetail.action.deleteWorktreeMenu'),
            icon: Trash2,
            variant: 'destructive',
            lockReason: deleteLock,
            handsOffFocus: true,
            // A lock reason doesn't remove this callback, so whatever draws the menu has to honour
            // lockReason.
            onSelect: () => onDelete(worktree),
          },
      ),
    },
  ]
}

const copyBranchEntry = (t: Translator, branch: string): MenuEntry => ({
  id: 'copy-branch',
  type: 'copy',
  label: t('taskDetail.action.copyBranchName'),
  icon: GitBranch,
  text: () => branch,
})

const detachEntry = (t: Translator, onDetach: () => void, lockReason: string | undefined): MenuEntry => ({
  id: 'detach-worktree',
  type: 'action',
  label: t('taskDetail.action.detachWorktreeMenu'),
  icon: Unlink,
  lockReason,
  handsOffFocus: true,
  onSelect: onDetach,
})
