/*
 * Shows one resource of a task in a preview pane, with a title whose menu holds the actions for
 * it. The menu's sections come from `useResourceMenu`; for files and folders, an entry that opens
 * them among a worktree's changes is put in front once the backend has located the path. The
 * pane's props are also the base for the other panes that are built on `PaneProps`.
 */
import { useQuery } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { MenuEntry, MenuSection } from '#ui/work/menus/menu-section.ts'
import { ResourceIcon } from '#ui/work/rows/resource-icons.tsx'
import { useResourceMenu } from '#ui/tasks/resources/actions/use-resource-menu.tsx'
import type { OpenChanges } from '#ui/work/git/changes-views.ts'
import { isShownInChanges, useOpenFileOverlay } from '#ui/tasks/resources/files/file-overlay.tsx'
import { ResourceDetail } from '#ui/tasks/resources/resource-detail.tsx'
import { paneTitleParts, PreviewPaneRegion, type PaneControl } from '../pane-controls.tsx'

export interface PaneProps {
  taskId: string
  /** The id of the pane's element. */
  id: string
  titleId: string
  control: PaneControl
}

interface ResourcePaneProps extends PaneProps {
  resource: TaskResourceRecord
  taskResources: readonly TaskResourceRecord[]
  onOpenChanges: OpenChanges
  worktreeSwitcher?: ReactNode
  kindAction?: ReactNode
}

/** One thing that a task holds. */
export function ResourcePane(props: ResourcePaneProps) {
  // What isn't named here, such as `onOpenChanges` and `worktreeSwitcher`, travels on to
  // `ResourceDetail` in `detail`. A new prop that the detail view shouldn't get must be taken out
  // on this line.
  const { id, titleId, taskId, control, resource, taskResources, kindAction, ...detail } = props
  const openInChanges = useOpenInChangesAction(taskId, id, resource)
  const { sections, removeDialog } = useResourceMenu(taskId, resource)
  const nameMenu = withOpenInChanges(sections, openInChanges)
  // Notes and links build their own, with what only their view knows.
  const hasOwnMenu = resource.kind === 'note' || resource.kind === 'link'
  // The menu and its removal dialog go together: where the pane leaves out `nameMenu`, it leaves
  // out `removeDialog` too, since nothing here could open it.
  return (
    <PreviewPaneRegion id={id} labelledBy={titleId} control={control}>
      <ResourceDetail
        {...detail}
        taskId={taskId}
        selection={{ kind: 'resource', resourceId: resource.id }}
        resources={taskResources}
        titleRow={{
          titleId,
          glyph: <ResourceIcon resource={resource} size={14} />,
          ...paneTitleParts(control),
          ...(kindAction !== undefined && { kindAction }),
          ...(!hasOwnMenu && { nameMenu }),
        }}
      />
      {!hasOwnMenu && removeDialog}
    </PreviewPaneRegion>
  )
}

/**
 * The action goes first in the section with the id `open`, and the other sections are passed on as
 * they are. Without such a section the action doesn't appear. New objects are built, so the
 * sections of `useResourceMenu` aren't changed.
 */
const withOpenInChanges = (sections: readonly MenuSection[], action: MenuEntry | undefined): readonly MenuSection[] =>
  action
    ? sections.map((section) => (section.id === 'open' ? { ...section, items: [action, ...section.items] } : section))
    : sections

/** Shows a file or folder among the changes of the worktree that holds it; nothing where that can't be. */
function useOpenInChangesAction(taskId: string, paneId: string, resource: TaskResourceRecord): MenuEntry | undefined {
  const t = useTranslation()
  const { app } = useBackendClient()
  const open = useOpenFileOverlay()
  // Only files and folders have a path to look up. For other kinds it stays undefined, which both
  // turns off the query and ends the hook without an entry.
  const path = resource.kind === 'file' || resource.kind === 'folder' ? resource.path : undefined
  // The location is null until the backend answers, so the entry is missing at first and turns up
  // later. The query is also off where no overlay can be opened, which saves a request whose
  // answer couldn't be used. The result is cached by path, so panes for the same path share it.
  const { data: location = null } = useQuery({
    queryKey: queryKeys.fileLocation(path ?? ''),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).locateFile(path ?? ''),
    enabled: open !== null && path !== undefined,
  })
  if (!open || path === undefined || !isShownInChanges(location)) return undefined
  // The element is looked up when focus is to return, not when the menu is built, so a pane that
  // was redrawn in between is still found. If the pane or its name button is gone, nothing
  // happens.
  const restoreFocus = () =>
    document.getElementById(paneId)?.querySelector<HTMLElement>('[data-pane-name-menu]')?.focus()
  return {
    id: 'open-in-changes',
    type: 'action',
    label: t('files.openInChanges'),
    handsOffFocus: true,
    // The menu gives up its focus handling through `handsOffFocus`, and the overlay gets
    // `restoreFocus` in its place.
    onSelect: () => open({ request: { path, source: 'menu' }, location, taskId, restoreFocus }),
  }
}
