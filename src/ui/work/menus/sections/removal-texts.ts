/*
 * Picks the wording for removing a resource from its task, and with it whether the removal counts
 * as destructive. `keysOf` chooses a table of message keys by the resource's kind, and further by
 * ownership for a file and by link kind for a link. `resourceRemovalTexts` then translates these
 * keys and turns the `destructive` flag into a variant. The tables hold keys rather than texts, so
 * they serve whatever translator is passed.
 */
import type { LinkResource, TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** The texts for removing something from its task: of the menu entry, and of the question that it opens. */
export interface RemovalConfirmation {
  title: string
  description: string
  warning?: string
  confirmLabel: string
  menuLabel: string
  /**
   * More than a style: `removeEntry` reads it to choose between deleting and detaching a link, so
   * changing it for a link kind also changes which callback runs.
   */
  confirmVariant: 'primary' | 'destructive'
}

interface RemovalKeys {
  title: PlainMessageKey
  description: PlainMessageKey
  warning?: PlainMessageKey
  confirmLabel: PlainMessageKey
  menuLabel: PlainMessageKey
  /**
   * Either true or missing; missing leads to the 'primary' variant.
   */
  destructive?: true
}

const worktree: RemovalKeys = {
  title: 'taskDetail.detach.worktree.title',
  description: 'taskDetail.detach.worktree.body',
  confirmLabel: 'taskDetail.action.detachWorktree',
  menuLabel: 'taskDetail.action.detachWorktreeMenu',
}
const folder: RemovalKeys = {
  title: 'taskDetail.detach.folder.title',
  description: 'taskDetail.detach.folder.body',
  confirmLabel: 'taskDetail.action.detachFolder',
  menuLabel: 'taskDetail.action.detachFolderMenu',
}
const file: RemovalKeys = {
  title: 'taskDetail.detach.file.title',
  description: 'taskDetail.detach.file.body',
  confirmLabel: 'taskDetail.action.detachFile',
  menuLabel: 'taskDetail.action.detachFileMenu',
}
/**
 * For a file that is `owned`: its removal is worded as a deletion, with the warning and the flag
 * that `file` lacks.
 */
const ownedFile: RemovalKeys = {
  title: 'taskDetail.detach.ownedFile.title',
  description: 'taskDetail.detach.ownedFile.body',
  warning: 'common.cantUndo',
  confirmLabel: 'taskDetail.action.deleteFile',
  menuLabel: 'taskDetail.action.deleteFileMenu',
  destructive: true,
}
const note: RemovalKeys = {
  title: 'taskDetail.detach.note.title',
  description: 'taskDetail.detach.note.body',
  warning: 'taskDetail.resources.confirm.warning.notes',
  confirmLabel: 'taskDetail.action.deleteNote',
  menuLabel: 'taskDetail.action.deleteNoteMenu',
  destructive: true,
}

/**
 * Has no `description`, because that depends on `archives` rather than on the link kind; `keysOf`
 * adds it.
 */
const plainLink: Omit<RemovalKeys, 'description'> = {
  title: 'taskDetail.detach.linkDelete.title',
  confirmLabel: 'taskDetail.action.deleteLink',
  menuLabel: 'taskDetail.action.deleteLinkMenu',
  destructive: true,
}
/** Pull requests and issues stay on their host; of any other link, the task has the only copy. */
const links: Record<LinkResource['linkKind'], Omit<RemovalKeys, 'description'>> = {
  pr: {
    title: 'taskDetail.detach.pr.title',
    confirmLabel: 'taskDetail.action.detachPr',
    menuLabel: 'taskDetail.action.detachPrMenu',
  },
  issue: {
    title: 'taskDetail.detach.issue.title',
    confirmLabel: 'taskDetail.action.detachIssue',
    menuLabel: 'taskDetail.action.detachIssueMenu',
  },
  url: plainLink,
  artifact: plainLink,
}

/**
 * `archives` matters for links only and is ignored for other kinds. There is no default case, so
 * under strict null checks a new kind without a case of its own fails to compile.
 */
function keysOf(resource: TaskResourceRecord, archives: boolean): RemovalKeys {
  switch (resource.kind) {
    case 'worktree':
      return worktree
    case 'folder':
      return folder
    case 'file':
      return resource.owned ? ownedFile : file
    case 'note':
      return note
    case 'link':
      // A pull request with `archives` true takes its title and labels from `links.pr` and its
      // description from the 'archiveBody' key.
      return {
        ...links[resource.linkKind],
        description: archives ? 'taskDetail.detach.link.archiveBody' : 'taskDetail.detach.link.body',
      }
  }
}

/** `archives`: the link is set aside rather than deleted, so that Orvane doesn't find it for the task again. */
export function resourceRemovalTexts(
  t: Translator,
  resource: TaskResourceRecord,
  { archives = false }: { archives?: boolean } = {},
): RemovalConfirmation {
  const { title, description, warning, confirmLabel, menuLabel, destructive } = keysOf(resource, archives)
  return {
    title: t(title),
    description: t(description),
    ...(warning && { warning: t(warning) }),
    confirmLabel: t(confirmLabel),
    menuLabel: t(menuLabel),
    confirmVariant: destructive ? 'destructive' : 'primary',
  }
}
