/*
 * Turns task summaries into searchable items and ranks those items for a typed query.
 * `rankPaletteTasks` tries the narrowest readings first: a link or an id answers alone, even with
 * nothing found, and so does a marked reference. Other queries collect unmarked references, then
 * fuzzy matches on the name, then tasks whose texts contain each word. The folding and
 * lower-casing in `paletteTaskItem` must match what is done to the query, since texts and
 * references are compared as plain strings.
 */
import { findAppLinks } from '#common/prompts/app-links.ts'
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { foldLetters } from '#common/text/fold-letters.ts'
import { fuzzyRankTyped } from '#common/text/fuzzy-rank.ts'
import { needleOf } from '#common/text/fuzzy-score.ts'
import { createTypedFilter } from '#common/text/typed-filter.ts'
import { readIdQuery } from './id-query.ts'
import { findByReference, readReference } from './references.ts'

/** A task with all that it is found by. */
export interface PaletteTaskItem {
  task: { id: string; name: string; status: 'active' | 'on-hold' | 'archived' }
  /** ISO time. */
  lastActivityAt: string
  /** The names of its repositories. */
  repoText?: string
  sessionIds: readonly string[]
  /** `12` and `ABC-12`, in lower case. */
  references: readonly string[]
  /** The `linkUrlKey` of each linked issue and pull request. */
  linkKeys: readonly string[]
  /** The texts to search, as `foldLetters` leaves them. */
  searchTexts: readonly string[]
}

/**
 * `#12` becomes `12` and `ABC-12` becomes `abc-12`, the form in which `readReference` returns a
 * typed one.
 */
const bare = (reference: string) => reference.replace(/^[#!]/, '').toLowerCase()

export function paletteTaskItem(
  task: TaskSummary,
  /** The task's sessions, and when the last of them was at work, in milliseconds. */
  { sessionIds, activeAt }: { sessionIds: readonly string[]; activeAt: number },
  repoNames: ReadonlyMap<string, string>,
): PaletteTaskItem {
  const { id, name, status, prompt, updatedAt, issueLinks, prLinks, worktreeEntries } = task
  // Repositories whose name isn't known are left out, and a name shared by several entries is kept
  // once.
  const repos = [...new Set(worktreeEntries.flatMap(({ repoId }) => repoNames.get(repoId) ?? []))]
  const branches = worktreeEntries.flatMap(({ branch }) => branch ?? [])
  const links = [...issueLinks, ...prLinks]
  // The `|| 0` turns an unreadable `updatedAt` into the epoch; otherwise `Math.max` would give NaN
  // and `toISOString` would throw.
  return {
    task: { id, name, status },
    lastActivityAt: new Date(Math.max(Date.parse(updatedAt) || 0, activeAt)).toISOString(),
    ...(repos.length > 0 && { repoText: repos.join(', ') }),
    sessionIds,
    references: links.flatMap(({ identifier }) => (identifier ? [bare(identifier)] : [])),
    linkKeys: [
      ...issueLinks.map(({ url }) => linkUrlKey(url, 'issue')),
      ...prLinks.map(({ url }) => linkUrlKey(url, 'pr')),
    ],
    searchTexts: [name, prompt, ...repos, ...branches, ...links.flatMap(({ title, url }) => [title ?? '', url])]
      .filter(Boolean)
      .map(foldLetters),
  }
}

export interface TaskMatch {
  item: PaletteTaskItem
  indices: readonly number[]
}

/** How often each task, or whatever else can be chosen, was chosen so far. */
export type UseCounts = ReadonlyMap<string, number>

/**
 * Limits the references, the name matches and the final list. Link and id queries return before it
 * applies.
 */
const mostTasks = 50

export const taskUseKey = (taskId: string): string => `task:${taskId}`

const filterByWords = createTypedFilter()

const withoutIndices = (items: readonly PaletteTaskItem[]): TaskMatch[] => items.map((item) => ({ item, indices: [] }))

export function rankPaletteTasks(
  query: string,
  items: readonly PaletteTaskItem[],
  uses: UseCounts = new Map(),
): TaskMatch[] {
  const text = query.trim()
  if (text === '') return []

  // Counts only when the link is the entire query; with other words around it, the text goes on to
  // the readings below.
  const [link] = findAppLinks(text)
  if (link && link.address === text) {
    if (link.kind === 'note') return []
    return withoutIndices(
      items.filter(({ task, sessionIds }) =>
        link.kind === 'task' ? task.id.toLowerCase() === link.id : sessionIds.includes(link.id),
      ),
    )
  }
  const wanted = readIdQuery(text)
  if (wanted) {
    const begins = (id: string) => id.toLowerCase().startsWith(wanted.id)
    return withoutIndices(
      items.filter(({ task, sessionIds }) => (wanted.kind === 'task' ? begins(task.id) : sessionIds.some(begins))),
    )
  }

  const typed = readReference(text)
  const found = withoutIndices(
    typed ? findByReference(items, typed.reference, ({ references }) => references).slice(0, mostTasks) : [],
  )
  if (typed?.isMarked) return found

  // Compares by object identity, so an item found by an earlier step keeps its place and its
  // indices.
  const add = (more: readonly TaskMatch[]) =>
    found.push(...more.filter(({ item }) => !found.some((known) => known.item === item)))
  add(
    fuzzyRankTyped(text, items, ({ task }) => task.name, {
      limit: mostTasks,
      // Negated, so five uses give -5, which is lower than the value of a task that was never
      // chosen.
      tieBreak: ({ task }) => -(uses.get(taskUseKey(task.id)) ?? 0),
    }),
  )
  const lowered = foldLetters(text)
  // Each word may match in a different text: `login api` finds a task with `login` in its name and
  // `api` in a branch.
  const words = lowered.split(/\s+/)
  if (needleOf(text) !== '' && found.length < mostTasks) {
    add(
      withoutIndices(
        filterByWords(items, lowered, ({ searchTexts }) =>
          words.every((word) => searchTexts.some((each) => each.includes(word))),
        ),
      ),
    )
  }
  // Each step has its own limit, so up to 50 references and 50 name matches can have come together
  // before this cut.
  return found.slice(0, mostTasks)
}
