/*
 * Turns the raw search of an address into the typed search of the task page or of the repositories
 * settings. Both readers build on `pickTexts` and never throw for a value they can't use: that
 * field is just missing from the result.
 */
import type { JsonRecord } from '#common/json/read.ts'

/** The fields of these names that hold a text which is not empty. */
export function pickTexts<Name extends string>(raw: JsonRecord, ...names: Name[]): { [Field in Name]?: string } {
  // An empty or non-text value leaves no key at all, rather than one that is undefined: `{ repo:
  // '', folder: 'x' }` gives `{ folder: 'x' }`.
  const taken = names.flatMap((name) => (typeof raw[name] === 'string' && raw[name] ? [[name, raw[name]]] : []))
  return Object.fromEntries(taken) as { [Field in Name]?: string }
}

/** What the task page is to show. */
export interface TaskPageSearch {
  session?: string
  request?: string
  approval?: string
  draft?: string
  terminal?: string
  note?: string
  section?: string
  comment?: string
}

export function readTaskPageSearch(raw: JsonRecord): TaskPageSearch {
  const search = pickTexts(raw, 'session', 'draft', 'terminal', 'note')
  // A request or approval counts only beside a session, and the request wins when both are there.
  // Likewise, a section or comment needs a note.
  const request = pickTexts(raw, 'request')
  return {
    ...search,
    ...(search.session && (request.request ? request : pickTexts(raw, 'approval'))),
    ...(search.note && pickTexts(raw, 'section', 'comment')),
  }
}

const repositoriesFocusTargets = ['commands', 'sync', 'worktrees', 'trust'] as const
const repositoriesViews = ['repositories', 'folders', 'projects', 'worktrees'] as const

export interface RepositoriesSettingsSearch {
  repo?: string
  folder?: string
  project?: string
  command?: string
  return?: 'back'
  focus?: (typeof repositoriesFocusTargets)[number]
  view?: (typeof repositoriesViews)[number]
}

export function readRepositoriesSettingsSearch(raw: JsonRecord): RepositoriesSettingsSearch {
  // Finding the value in the list also narrows its type; anything else finds nothing, and the
  // field is left out.
  const focus = repositoriesFocusTargets.find((target) => target === raw.focus)
  const view = repositoriesViews.find((known) => known === raw.view)
  return {
    ...pickTexts(raw, 'repo', 'folder', 'project', 'command'),
    ...(raw.return === 'back' && { return: 'back' }),
    ...(focus && { focus }),
    ...(view && { view }),
  }
}
