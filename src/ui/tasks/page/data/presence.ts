/*
 * Answers from a tab's key whether its subject still exists, by parsing the key and searching the
 * list for its kind, or at once for kinds that have no list.
 */
import { isExternalPreviewKept } from '#ui/tasks/dialogs/external/external-previews.ts'
import { parsePreviewId } from '#ui/work/tasks/preview-ids.ts'
import { parseSelectionKey } from '#ui/work/tasks/selection.ts'
import type { TaskContents } from './task-contents.ts'

/** `unknown` until the list is read that tells. */
export type Presence = 'there' | 'gone' | 'unknown'

/**
 * An empty list was read and says `gone`; only an undefined one says `unknown`.
 */
function lookFor<Item>(items: readonly Item[] | undefined, isIt: (item: Item) => boolean): Presence {
  if (items === undefined) return 'unknown'
  return items.some(isIt) ? 'there' : 'gone'
}

/** Whether what a tab shows is still in the task. */
export function presenceOf(key: string, contents: TaskContents): Presence {
  const { sessions, archivedSessions, terminals, resources } = contents
  const selection = parseSelectionKey(key)
  switch (selection?.kind) {
    case undefined:
      return 'gone'
    case 'session':
      return lookFor(sessions, ({ id }) => id === selection.sessionId)
    case 'terminal':
      return lookFor(terminals, ({ id }) => id === selection.terminalId)
    case 'resource':
      // A resource that is listed but not bound live counts as gone too.
      return lookFor(resources, ({ id, bindingState }) => id === selection.resourceId && bindingState === 'live')
    case 'branch-pr':
      return 'there'
    case 'session-preview': {
      const target = parsePreviewId(selection.previewId)
      if (!target) return 'gone'
      // Asked of the kept previews at the time of the call, not of `contents`, so it is never
      // `unknown`.
      if (target.kind === 'external') return isExternalPreviewKept(target.conversationKey) ? 'there' : 'gone'
      return target.kind === 'archived'
        ? lookFor(archivedSessions, ({ sessionId }) => sessionId === target.sessionId)
        : 'there'
    }
  }
}
