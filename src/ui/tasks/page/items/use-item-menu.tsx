/*
 * Makes the menu for whatever a task holds: a session, a terminal, a pull request found through a
 * branch, a worktree or another resource. All hooks run first, whatever the item is, and then one
 * branch per kind puts the sections together from their results. The caller gets the sections and
 * a dialog, and has to render the dialog as well, since actions that ask first depend on it.
 * Actions on sessions and terminals go through the page's itemActions, and opening the partner or
 * a resource goes through its tabs.
 */
import { CircleX, FileDiff, TextCursorInput, Trash2 } from 'lucide-react'
import type { ReactNode } from 'react'
import type { FolderResource, TaskResourceRecord, WorktreeResource } from '#common/tasks/task-resources.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { changesViews } from '#ui/changes/changes-views.ts'
import { useWorktreeUpdate } from '#ui/changes/sync/update/use-worktree-update.tsx'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { foundLinkRemovalSection, useFoundLinkRemoval } from '#ui/providers/previews/use-found-link-removal.ts'
import { useShellCapabilities } from '#ui/foundation/host/shell-capabilities.ts'
import { entriesOf, type MenuEntry, type MenuSection } from '#ui/work/menus/menu-section.ts'
import { linkActionSections } from '#ui/work/menus/sections/link-sections.ts'
import { worktreeMenuSections } from '#ui/work/menus/sections/worktree-sections.ts'
import { useResourceMenu } from '#ui/tasks/resources/actions/use-resource-menu.tsx'
import { requestResourceRename } from '#ui/tasks/resources/actions/rename-requests.ts'
import { canRenameResource } from '#ui/tasks/resources/actions/use-resource-rename.ts'
import { useWorktreeActions } from '#ui/tasks/resources/worktrees/use-worktree-actions.tsx'
import type { RailItem } from '../rail/rail-sections.ts'
import type { TaskPage } from '../task-page.ts'
import { useBranchPartner } from './use-branch-partner.ts'

/** A menu needs a resource to be made from. Nothing is read for this one. */
const noResource: FolderResource = {
  kind: 'folder',
  id: '',
  taskId: '',
  resourceId: '',
  path: '',
  name: '',
  description: null,
  onDisk: false,
  addedAt: '',
  bindingState: 'live',
  bindingStateAt: null,
}

interface ItemMenu {
  sections: readonly MenuSection[]
  /** Asks before something is taken out of the task. */
  dialog: ReactNode
}

/** What can be done with something that the task holds, the same wherever it is named. `lead` stands first. */
export function useItemMenu(page: TaskPage, item: RailItem | undefined, lead: readonly MenuEntry[] = []): ItemMenu {
  const t = useTranslation()
  const { task, itemActions } = page
  const resource: TaskResourceRecord = item && 'resource' in item ? item.resource : noResource
  const { editor: opensOutside } = useShellCapabilities()
  const removeFound = useFoundLinkRemoval(task.id)
  const worktree = useWorktreeActions(task.id, resource.kind === 'worktree' ? resource : undefined)
  const updates = useWorktreeUpdate()
  const partner = useBranchPartner(page, item)
  // Undefined without a partner, and handed over like that, so the menus below can tell that there
  // is nowhere to go.
  const openPartner = partner && (() => page.tabs.open(partner, 'preview', { focus: true }))
  const resourceMenu = useResourceMenu(
    task.id,
    resource,
    {
      onOpenUrl: openExternalAddress,
      opensOutside,
      onNewSessionInFolder: ({ id }) => itemActions.startSessionIn(id),
      onGoToWorktree: openPartner,
    },
    { closesOnFailure: true },
  )
  const leadSection = { id: 'lead', items: lead }
  // This can only return here, after the hooks, because React needs the same hooks in the same
  // order on every render, and a tab may get its item later. The lead entries are dropped too when
  // there is no item.
  if (!item) return { sections: [], dialog: null }
  if ('session' in item) return { sections: [leadSection, ...itemActions.sessionMenu(item.session)], dialog: null }
  if ('terminal' in item) {
    return { sections: [leadSection, terminalSection(t, item.terminal, itemActions)], dialog: null }
  }
  if ('branchPr' in item) {
    const { providerId, url, title, number, headBranch = null } = item.branchPr
    // Only a positive number identifies a pull request: 12 becomes '12', while 0 becomes null.
    const identifier = number > 0 ? String(number) : null
    const link = {
      url,
      title,
      linkKind: 'pr',
      identifier,
      headBranch,
      provider: providerId,
    } as const
    // The same two ways out that the resource menu gets: the address opens outside, and the
    // partner opens in a tab.
    const callbacks = { onOpenUrl: openExternalAddress, onGoToWorktree: openPartner }
    return {
      sections: [
        leadSection,
        ...linkActionSections(t, { kind: 'unbound', ...link }, callbacks),
        foundLinkRemovalSection(t, () => void removeFound({ url, kind: 'pr', title, providerId })),
      ],
      dialog: null,
    }
  }
  // Links, folders and other resources that are not worktrees take the ready-made resource menu,
  // with renaming put before it where the resource allows it. After this branch the resource is
  // known to be a worktree.
  if (resource.kind !== 'worktree') {
    const renameSection = {
      id: 'rename',
      items: canRenameResource(resource) ? [renameEntry(t, page, resource.id)] : [],
    }
    return { sections: [leadSection, renameSection, ...resourceMenu.sections], dialog: resourceMenu.removeDialog }
  }

  // The worktree menu has its own entry for detaching, but the removal itself belongs to the
  // resource menu. Its entry is looked up by id and run from onDetach, and removeDialog is
  // rendered for it above the others. If that id changed in only one place, detaching would
  // silently do nothing.
  const removal = resourceMenu.sections.flatMap(({ items }) => items).find(({ id }) => id === 'remove-resource')
  // Without a path, the callbacks for updating and for seeing what is new on the target are not
  // passed at all.
  const { path } = resource
  return {
    dialog: (
      <>
        {resourceMenu.removeDialog}
        {worktree.dialog}
        {updates.dialog}
      </>
    ),
    sections: worktreeMenuSections(
      t,
      resource,
      {
        ...worktree.rooted,
        onWorktreeStart: ({ id }) => itemActions.startSessionIn(id),
        onOpenPullRequest: openPartner,
        copyShortcut: true,
        worktreeActions: {
          ...worktree.actions,
          onDetach: () => removal?.type === 'action' && removal.onSelect(),
          onOpenTerminal: ({ worktreeId, repo }) => itemActions.openTerminalIn(worktreeId, repo.id),
          // The worktree id is written after the request is spread, so the worktree of this menu
          // wins over one named in the request.
          onRunCommand: ({ worktreeId }, request) => itemActions.runCommand({ ...request, worktreeId }),
          ...(path !== null && {
            onUpdate: updates.update,
            onSeeNewOnTarget: ({ id }) =>
              page.openChanges({ worktreeResourceId: id, scope: { kind: 'all' }, selection: [], incoming: true }),
          }),
        },
      },
      [...lead, ...changesEntries(t, page, resource)],
    ),
  }
}

/**
 * The entry needs three things: a registered view for a task's changes, a worktree that is not
 * gone, and a known path. If one is missing the list is empty, and only the lead entries are left
 * to stand before the worktree's menu.
 */
const changesEntries = (t: Translator, page: TaskPage, worktree: WorktreeResource): MenuEntry[] =>
  entriesOf(
    changesViews.TaskChanges !== undefined &&
      worktree.goneAt === null &&
      worktree.path !== null && {
        id: 'open-changes',
        type: 'action',
        label: t('changesPanel.openChanges'),
        icon: FileDiff,
        handsOffFocus: true,
        onSelect: () => page.openChangesOf(worktree),
      },
  )

/** The new name is written where the resource is shown. */
const renameEntry = (t: Translator, { tabs }: TaskPage, resourceId: string): MenuEntry => ({
  id: 'rename-resource',
  type: 'action',
  label: t('taskDetail.action.rename'),
  icon: TextCursorInput,
  handsOffFocus: true,
  onSelect() {
    // The tab is opened to stay, not as a preview, and before the rename is requested, so that the
    // resource has a place where its name can be edited.
    tabs.open({ kind: 'resource', resourceId }, 'permanent')
    requestResourceRename(resourceId)
  },
})

/**
 * Holds exactly one entry, chosen by whether a close is already under way: first closing, then
 * forcing it. Closing looks destructive only while the terminal has not exited; forcing always
 * does. The rail's row action makes the same choice, so a change to one belongs in the other too.
 */
const terminalSection = (t: Translator, terminal: ListedTerminal, actions: TaskPage['itemActions']): MenuSection => ({
  id: 'terminal',
  items: entriesOf(
    terminal.closing
      ? {
          id: 'force-close-terminal',
          type: 'action',
          label: t('terminal.forceClose'),
          icon: CircleX,
          variant: 'destructive',
          onSelect: () => actions.forceCloseTerminal(terminal.id),
        }
      : {
          id: 'close-terminal',
          type: 'action',
          label: t('taskDetail.action.closeTerminal'),
          icon: Trash2,
          handsOffFocus: true,
          onSelect: () => actions.closeTerminal(terminal.id),
          ...(!terminal.exited && { variant: 'destructive' }),
        },
  ),
})
