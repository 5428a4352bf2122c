/*
 * Finds the stretches of a query's text to colour. The text is cut into tokens, and each yields
 * nothing, a single part, or a key with its value; parts carry offsets into the text, so the
 * caller can slice it. Problems are matched to tokens by the offset at which they start.
 */
import type { TaskQueryContext } from '#common/task-query/context.ts'
import { readIdQuery } from '#common/task-query/id-query.ts'
import { parseGroupedTaskQuery } from '#common/task-query/parse-grouped.ts'
import { taskQueryProblems, type TaskQueryProblem } from '#common/task-query/problems.ts'
import { resolveFacetValue } from '#common/task-query/resolve.ts'
import { tokenizeTaskQuery, type Span } from '#common/task-query/tokenize.ts'

export interface HighlightPart extends Span {
  /**
   * `to` is exclusive, so the key's end is also the value's start.
   */
  part: 'key' | 'value' | 'operator'
  /** The key has a minus before it. */
  exclude?: true
  problem?: true
}

/** The pieces of a typed query that are more than words, in their order. */
export function highlightFilterQuery(
  text: string,
  context: TaskQueryContext,
  problems: readonly TaskQueryProblem[] = taskQueryProblems(text, context),
): HighlightPart[] {
  // Problems of the query's structure have their own marks.
  const flawed = new Set(problems.flatMap((problem) => ('value' in problem ? problem.from : [])))
  const { operators } = parseGroupedTaskQuery(text, context, false)
  return [...tokenizeTaskQuery(text, context, true, false)].flatMap((token): HighlightPart[] => {
    const { from, to } = token
    // Splits a token where its head ends. One from 10 to 18 with a head of 5 gives a key from 10
    // to 15 and a value from 15 to 18; with nothing behind the head, there is only the key.
    const pair = (headLength: number, exclude: boolean, problem: boolean): HighlightPart[] => {
      const behindHead = from + headLength
      const mark = problem && { problem: true as const }
      return [
        { part: 'key', from, to: behindHead, ...(exclude && { exclude: true }), ...mark },
        ...(to > behindHead ? [{ part: 'value' as const, from: behindHead, to, ...mark }] : []),
      ]
    }
    switch (token.kind) {
      case 'in':
        return pair(token.headLength, token.negated, flawed.has(from))
      case 'free':
        return []
      case 'unclosed':
        // Only the key is coloured while the value is still unfinished, and it isn't marked as a
        // problem.
        return pair(token.head.length, token.head.exclude, false).slice(0, 1)
      case 'qualifier': {
        const { head, parts, value, quoted } = token
        // A key with nothing but blanks behind it isn't an error yet, so it is kept from the check
        // below.
        if (!parts && value.trim() === '') return pair(head.length, head.exclude, false).slice(0, 1)
        const isValid = parts !== undefined || resolveFacetValue(head.entry, value, quoted, context) !== undefined
        // The id of a session looks like a filter on sessions.
        if (!isValid && readIdQuery(text.slice(from, to))) return []
        return pair(head.length, head.exclude, flawed.has(from) || !isValid)
      }
      default:
        // Other tokens count only if the grouped parser found an operator at the same offset.
        return operators.has(from) ? [{ part: 'operator', from, to }] : []
    }
  })
}
