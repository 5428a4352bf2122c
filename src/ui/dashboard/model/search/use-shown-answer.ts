import { useMemo, useState } from 'react'
import { readIdQuery } from '#common/task-query/id-query.ts'
import { useTranscriptSearchOpened } from '#ui/work/tasks/session-matches.ts'
import { useSessionTask } from '#ui/work/tasks/session-task.ts'
import {
  mergeHits,
  noHits,
  searchRequestKey,
  searchRequestOf,
  type AsyncSearchAnswer,
  type SearchHits,
} from '#common/task-query/search-request.ts'
import type { TaskSearch } from './task-filters.ts'
import { useSearchAnswers } from './use-search-answers.ts'

export interface ShownAnswer extends AsyncSearchAnswer {
  sessionTaskId: string | undefined
}

const fullIdLength = 36

const unasked: AsyncSearchAnswer = { pending: true, hits: noHits, leftOut: [] }

/** What the back end finds for the search of the shown list. It is asked once the person pauses. */
export function useShownSearchAnswer({ q = '', searchIn }: TaskSearch, isTyping: boolean): ShownAnswer {
  const request = useMemo(() => searchRequestOf(q, searchIn), [q, searchIn])
  const requests = useMemo(() => (request && !isTyping ? [request] : []), [request, isTyping])
  // Once for all that somebody looks for until the field is empty again.
  useTranscriptSearchOpened(request?.chats === true)
  const answers = useSearchAnswers(requests)
  const answer = request && (isTyping ? unasked : answers.get(searchRequestKey(request)))
  const idQuery = readIdQuery(q)
  const isSession = idQuery?.kind === 'session' && idQuery.id.length === fullIdLength
  const { taskId: sessionTaskId } = useSessionTask(isSession ? idQuery.id : undefined)

  // With each letter the answer is asked for anew. Until it comes, the one before keeps the rows in their places.
  const [last, setLast] = useState<{ text: string; hits: SearchHits }>({ text: '', hits: noHits })
  const text = request?.text ?? ''
  const isNew = answer !== undefined && !answer.pending && (last.hits !== answer.hits || last.text !== text)
  if (isNew) setLast({ text, hits: answer.hits })
  const isRelated = last.text !== '' && (text.startsWith(last.text) || last.text.startsWith(text))
  return useMemo(() => {
    const { pending = false, hits = noHits, leftOut = [] } = answer ?? {}
    return { pending, leftOut, hits: pending && isRelated ? mergeHits(hits, last.hits) : hits, sessionTaskId }
  }, [answer, isRelated, last, sessionTaskId])
}
