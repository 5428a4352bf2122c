/*
 * Applies edits to what is hidden of a provider and returns a new scope, leaving the one passed in
 * unchanged. The edits are folded in order, so a later edit of the same thing wins.
 */
import type { HiddenProject, VisibilityLists, VisibilityScope } from '#common/providers/visibility/visibility-scope.ts'

/** Hides something of a provider, or shows it again. */
export type HiddenScopeEdit = { hide: boolean; installation?: string | undefined } & (
  | { kind: 'orgs' | 'repos'; name: string }
  | { kind: 'projects'; project: HiddenProject }
)

const noLists: VisibilityLists = { orgs: [], repos: [], projects: [] }

function editLists(lists: VisibilityLists, edit: HiddenScopeEdit): VisibilityLists {
  if (edit.kind === 'projects') {
    const others = lists.projects.filter(({ id }) => id !== edit.project.id)
    return { ...lists, projects: edit.hide ? [...others, edit.project] : others }
  }
  // All spellings are removed before one is added. Hiding 'me/Repo' where 'me/repo' is stored
  // leaves just 'me/Repo', and showing it leaves neither.
  const others = lists[edit.kind].filter((name) => name.toLowerCase() !== edit.name.toLowerCase())
  return { ...lists, [edit.kind]: edit.hide ? [...others, edit.name] : others }
}

/** The hidden scope of a provider after these edits. Each installation has lists of its own. */
export const editHiddenScope = (scope: VisibilityScope, edits: readonly HiddenScopeEdit[]): VisibilityScope =>
  edits.reduce<VisibilityScope>((current, edit) => {
    const { installation } = edit
    if (installation === undefined) return { ...current, ...editLists(current, edit) }
    // An installation without lists starts from empty ones and doesn't inherit those at the top
    // level.
    const lists = editLists(current.installations?.[installation] ?? noLists, edit)
    return { ...current, installations: { ...current.installations, [installation]: lists } }
  }, scope)
