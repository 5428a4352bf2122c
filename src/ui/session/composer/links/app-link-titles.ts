import { useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import { isRecord } from '#common/json/read.ts'
import { tasksQuery } from '#ui/foundation/cache/tasks-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useNoteTitles } from '#ui/session/cards/use-note-titles.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import type { PromptDraft } from '../drafts/session-drafts.ts'
import { useDraft } from '../drafts/use-draft.ts'
import { findAppLinks, type AppLinkKind } from '#common/prompts/app-links.ts'
import { appObjectKey } from '../editor/markup/app-links.ts'

const noTitles: ReadonlyMap<string, string> = new Map()

/** The titles of the tasks, sessions and notes to which a draft links, by `appObjectKey`. */
export function useAppLinkTitles(draft: PromptDraft): ReadonlyMap<string, string> {
  // The keys are joined to one string, so that another text with the same links asks for nothing anew.
  const linked = useDraft(draft, ({ text }) =>
    text.includes('orvane:')
      ? findAppLinks(text)
          .map(({ kind, id }) => appObjectKey(kind, id))
          .join(' ')
      : '',
  )
  const keys = useMemo(() => new Set(linked.split(' ')), [linked])
  const linksSession = linked.includes('session:')
  const linksTask = linked.includes('task:')

  // Sessions change all the time, so the composer follows them only when its text links to one.
  const { data: sessions } = useAgentSessions((all) => (linksSession ? all : null), { enabled: linksSession })
  const { data: tasks } = useQuery({
    ...tasksQuery(useBackendClient()),
    enabled: linksTask,
    select: (all) => (linksTask ? all : null),
  })
  const notes = useNoteTitles(useMemo(() => [...keys].flatMap((key) => key.split('note:')[1] ?? []), [keys]))
  return useMemo(() => {
    const titles = [
      ...[...notes].map(([id, title]): [string, string] => [appObjectKey('note', id), title]),
      ...listTitles('session', sessions, 'label').filter(([key]) => keys.has(key)),
      ...listTitles('task', tasks, 'name').filter(([key]) => keys.has(key)),
    ]
    return titles.length > 0 ? new Map(titles) : noTitles
  }, [keys, notes, sessions, tasks])
}

function listTitles(kind: AppLinkKind, records: unknown, member: string): [key: string, title: string][] {
  if (!Array.isArray(records)) return []
  return records.flatMap((record: unknown) => {
    if (!isRecord(record) || typeof record.id !== 'string') return []
    const title = record[member]
    return typeof title === 'string' && title !== '' ? [[appObjectKey(kind, record.id.toLowerCase()), title]] : []
  })
}
