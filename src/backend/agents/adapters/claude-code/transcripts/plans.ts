/*
 * Follows the agent's tool calls to keep its task list, and shows that list as a plan.
 * `tasksAfter` takes the list so far and one finished call and returns a new list, never changing
 * the old one, so calls must be applied in order.
 */
import { recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import { textsOf } from '#backend/agents/adapters/shared/transcript-updates.ts'
import { parseTaskList, parseTaskUpdate, taskStatus, type Task } from './tools/task-results.ts'
import type { ToolUse } from './tools/translator.ts'

export type PlannedTask = Pick<Task, 'id' | 'subject' | 'status'>

export const planOf = (tasks: readonly PlannedTask[]): AcpSessionUpdate => ({
  sessionUpdate: 'plan',
  entries: tasks.map(({ subject, status }) => ({ content: subject, status, priority: 'medium' })),
})

/** The agent's list of tasks after a call that went well; undefined when the call says nothing about it. */
export function tasksAfter(
  tasks: readonly PlannedTask[],
  { name, input }: ToolUse,
  { content }: JsonRecord,
  structured: unknown,
): PlannedTask[] | undefined {
  const subject = textOf(input.subject)
  switch (name) {
    case 'TodoWrite':
      return recordsOf(input.todos).map((todo, index) => ({
        id: `todo-${index}`,
        subject: textOf(todo.content) ?? '',
        status: taskStatus.safeParse(todo.status).data ?? 'pending',
      }))
    case 'TaskList':
      return parseTaskList(structured) ?? parseTaskList(content)
    case 'TaskCreate': {
      // Without a structured result the id is taken from the text: `#3:` gives `3`.
      const id = textOf(recordOf(recordOf(structured)?.task)?.id) ?? /#([^\s:]+)/.exec(textsOf(content).join())?.[1]
      return id && subject ? [...tasks, { id, subject, status: 'pending' }] : undefined
    }
    case 'TaskUpdate': {
      const id = textOf(input.taskId)
      // Only a result that clearly tells of failure is ignored; one that can't be parsed counts as
      // success.
      if ((parseTaskUpdate(structured, id) ?? parseTaskUpdate(content, id))?.success === false) return undefined
      if (input.status === 'deleted') return tasks.filter((task) => task.id !== id)
      // An unknown or missing status keeps the task's earlier one.
      const status = taskStatus.safeParse(input.status).data
      return tasks.map((task) =>
        task.id === id ? { id, subject: subject ?? task.subject, status: status ?? task.status } : task,
      )
    }
    default:
      return undefined
  }
}
