/*
 * Translates between the search part of the address and the view that the repositories page shows.
 * Reading accepts anything and falls back to the list, while writing leaves out what the list does
 * not need. The two directions must agree on the names `view`, `id` and `command`.
 */
import { useLocation, useNavigate } from '@tanstack/react-router'
import { recordOf, textOf } from '#common/json/read.ts'

/** What the page shows in place of its lists. */
export type RepositoriesView =
  | { kind: 'list' | 'add' | 'clean-up' | 'new-project' }
  | { kind: 'repo'; id: string; commandId?: string | undefined }
  | { kind: 'folder' | 'project'; id: string }

const list: RepositoriesView = { kind: 'list' }

/**
 * A view of one item needs its id: `{ view: 'repo' }` alone gives the list.
 */
function readView(search: unknown): RepositoriesView {
  const { view, id, command } = recordOf(search) ?? {}
  const named = textOf(id)
  switch (view) {
    case 'add':
    case 'clean-up':
    case 'new-project':
      return { kind: view }
    case 'repo':
      return named ? { kind: view, id: named, commandId: textOf(command) } : list
    case 'folder':
    case 'project':
      return named ? { kind: view, id: named } : list
    default:
      return list
  }
}

/**
 * The list becomes an empty search, and `{ kind: 'repo', id: 'a1' }` becomes `{ view: 'repo', id:
 * 'a1' }`.
 */
const searchOf = ({ kind, ...view }: RepositoriesView) => ({
  ...(kind !== 'list' && { view: kind }),
  ...('id' in view && { id: view.id }),
  ...('commandId' in view && view.commandId && { command: view.commandId }),
})

/** Stands in the address, so that Back leads to the list. */
export function useRepositoriesView() {
  const navigate = useNavigate()
  // Strings compare by value, so a new search object with the same content does not count as a
  // change.
  const search = useLocation({ select: (location) => JSON.stringify(location.search) })
  return {
    view: readView(JSON.parse(search)),
    // Adds a history entry unless `replace` is set, which overwrites the current one.
    open: (view: RepositoriesView, { replace = false } = {}) =>
      void navigate({ to: '/settings/repositories' as string, search: searchOf(view) as never, replace }),
  }
}
