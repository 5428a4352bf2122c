import { useCallback, useState } from 'react'
import type { TaskQueryContext } from '#common/task-query/context.ts'
import { taskFilterStateKey } from '#common/task-query/parse-query.ts'
import { renderTaskQuery } from '#common/task-query/render.ts'
import type { TaskFilterState } from '#common/task-query/tokens.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import type { TaskSearch } from '#ui/dashboard/model/search/task-filters.ts'
import { applyFilterQuery } from './apply-query.ts'

interface QueryText {
  value: string
  onValueChange: (text: string) => void
  onBlur: () => void
}

/** What is being typed, as long as it means what the list shows. */
interface Draft {
  text: string
  /** The state that the list showed last. */
  seen: string
  /** States that were asked for and that the list is still to show. */
  sent: readonly string[]
}

/** The text of a search that menus change as well: each follows the other, and nobody's words jump while they type. */
export function useQueryText(
  { filters = [], anyOf, q = '', searchIn }: TaskSearch,
  context: TaskQueryContext,
  onChange: (search: TaskFilterState) => void,
): QueryText {
  const [draft, setDraft] = useState<Draft | null>(null)
  const state: TaskFilterState = { filters, q, ...(anyOf && { anyOf }), ...(searchIn && { searchIn }) }
  const key = taskFilterStateKey(state)
  let shown = draft
  if (draft && draft.seen !== key) {
    const place = draft.sent.indexOf(key)
    shown = place < 0 ? null : { ...draft, seen: key, sent: draft.sent.slice(place + 1) }
    setDraft(shown)
  }
  const latest = useLatest((typed: string) => {
    const { text: _text, ...next } = applyFilterQuery(typed, filters, context, filters, anyOf)
    const nextKey = taskFilterStateKey(next)
    const sent = shown?.sent ?? []
    const isNew = nextKey !== (sent.at(-1) ?? key)
    setDraft({ text: typed, seen: key, sent: isNew ? [...sent, nextKey] : sent })
    if (isNew) onChange(next)
  })
  return {
    value: shown?.text ?? renderTaskQuery(state, context),
    // They stay the same, so that the field isn't drawn again when the list follows it.
    onValueChange: useCallback((typed) => latest.current(typed), [latest]),
    onBlur: useCallback(() => setDraft(null), []),
  }
}
