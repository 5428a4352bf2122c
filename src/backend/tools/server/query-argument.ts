import type { TaskQueryContext } from '#common/task-query/context.ts'
import { explainProblem } from '#common/task-query/explain.ts'
import { parseTaskQuery } from '#common/task-query/parse-query.ts'
import { taskQueryProblems } from '#common/task-query/problems.ts'
import type { TaskFilterState } from '#common/task-query/tokens.ts'
import { badArgument } from './refusals.ts'
import type { WorkspaceToolName } from './tool-names.ts'

/**
 * Reads a task query. One that had to be corrected is refused, since its rows would look like the answer to what was
 * asked.
 */
export function parseQueryArgument(tool: WorkspaceToolName, query: string, context: TaskQueryContext): TaskFilterState {
  const problems = taskQueryProblems(query, context, { strict: true })
  if (problems.length === 0) return parseTaskQuery(query, [], context, [], { strict: true })
  const sentences = new Set(problems.map((problem) => explainProblem(problem, context, tool)))
  throw badArgument(`query can't be used as it is. ${[...sentences].join(' ')}`)
}
