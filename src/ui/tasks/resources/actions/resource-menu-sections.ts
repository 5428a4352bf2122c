import { MessageSquarePlus } from 'lucide-react'
import type {
  FileResource,
  FolderResource,
  LinkResource,
  NoteResource,
  TaskResourceRecord,
} from '#common/tasks/task-resources.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { entriesOf, type MenuEntry, type MenuSection } from '#ui/work/menus/menu-section.ts'
import { linkMenuEntries } from '#ui/work/menus/sections/link-sections.ts'
import { noteMenuEntries } from '#ui/work/menus/sections/note-entries.ts'
import { fileMenuEntries, folderMenuEntries } from '#ui/work/menus/sections/path-entries.ts'

/** What the place around a resource can do with it. An entry without its callback is absent. */
export interface ResourceMenuHandlers {
  onOpenUrl: (url: string) => void
  /** Reads again how a pull request or issue stands. */
  onRefreshLink?: (link: LinkResource) => Promise<unknown>
  /** Shows the worktree that has the pull request's branch. */
  onGoToWorktree?: (() => void) | undefined
  onSaveNote?: (note: NoteResource, content: string) => void
  onOpenWithDefaultApp?: (file: FileResource) => void
  onReveal?: (file: FileResource) => void
  onSaveFile?: (file: FileResource) => void
  onNewSessionInFolder?: (folder: FolderResource) => void
  /** The keys, in the hotkey catalogue, that start a session in the folder that is shown. */
  sessionLaunchKeys?: string
  /** Takes the resource out of the task, once the person has confirmed it. */
  onRemove?: () => void
  /** The resource is being removed. */
  removePending?: boolean
  /** The window reaches the applications of the computer that has the files. */
  opensOutside: boolean
}

/** What a menu has to know of a resource that is a note. */
interface NoteFacts {
  noteContent: string | undefined
  noteLink: string
}

interface EntryGroups {
  openExt: readonly MenuEntry[]
  save?: readonly MenuEntry[]
  copy: readonly MenuEntry[]
}

/** The menu of one resource. `removeItem` is that of everything but a link, which has its own. */
export function resourceMenuSections(
  t: Translator,
  resource: TaskResourceRecord,
  handlers: ResourceMenuHandlers,
  { removeItem, ...note }: { removeItem: MenuEntry | undefined } & NoteFacts,
): MenuSection[] {
  if (resource.kind === 'link') {
    const { onRefreshLink, onRemove } = handlers
    const isItem = resource.linkKind === 'pr' || resource.linkKind === 'issue'
    const { open, copy, remove } = linkMenuEntries(
      t,
      { kind: 'bound', link: resource },
      {
        onOpenUrl: handlers.onOpenUrl,
        onGoToWorktree: handlers.onGoToWorktree,
        ...(isItem && onRefreshLink && { onRefresh: () => onRefreshLink(resource) }),
        onDetach: onRemove,
        onDeleteLink: onRemove,
        detachPending: handlers.removePending ?? false,
      },
    )
    return orderSections({ openExt: open, copy }, [], remove)
  }
  const isPrompt = resource.kind === 'note' && resource.origin === 'prompt'
  return orderSections(
    entriesOfResource(t, resource, handlers, note),
    resource.kind === 'folder' ? entriesOf(newSessionEntry(t, resource, handlers)) : [],
    isPrompt ? [] : entriesOf(removeItem),
  )
}

const orderSections = (
  { openExt, save = [], copy }: EntryGroups,
  start: readonly MenuEntry[],
  remove: readonly MenuEntry[],
): MenuSection[] => [
  { id: 'open', items: openExt },
  ...(save.length > 0 ? [{ id: 'save', items: save }] : []),
  { id: 'start', items: start },
  { id: 'copy', items: copy },
  { id: 'remove', items: remove },
]

function entriesOfResource(
  t: Translator,
  resource: Exclude<TaskResourceRecord, { kind: 'link' }>,
  handlers: ResourceMenuHandlers,
  { noteContent: content, noteLink: link }: NoteFacts,
): EntryGroups {
  const { onSaveFile: onSave, opensOutside } = handlers
  switch (resource.kind) {
    case 'note':
      return noteMenuEntries(t, resource, { ...handlers, content, link })
    case 'file':
      return fileMenuEntries(t, resource, { ...handlers, onSave })
    case 'folder':
      return folderMenuEntries(t, resource, { opensOutside })
    case 'worktree': {
      const { path, goneAt } = resource
      if (path === null) return { openExt: [], copy: [] }
      return folderMenuEntries(t, { path, onDisk: goneAt === null }, { opensOutside })
    }
  }
}

const newSessionEntry = (
  t: Translator,
  folder: FolderResource,
  { onNewSessionInFolder, sessionLaunchKeys }: ResourceMenuHandlers,
): MenuEntry | undefined =>
  onNewSessionInFolder && {
    id: 'new-session-in-folder',
    type: 'action',
    label: t('taskDetail.action.newSessionHere'),
    icon: MessageSquarePlus,
    onSelect: () => onNewSessionInFolder(folder),
    ...(sessionLaunchKeys && { shortcut: sessionLaunchKeys }),
  }
