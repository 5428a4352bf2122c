/*
 * Builds the task tools from one set of ports and joins them into a ToolFamily, with the plain
 * tools ahead of the gated ones.
 */
import type { ToolFamily } from '../server/tool.ts'
import { createTaskArchiveTool } from './task-archive.ts'
import { createTaskCreateTool } from './task-create.ts'
import { createTaskFamilyTool } from './task-family.ts'
import { createTaskGetTool } from './task-get.ts'
import { createGroupListTool, createTaskListTool } from './task-list.ts'
import type { TaskToolPorts } from './task-ports.ts'
import { createTaskUpdateTool } from './task-update.ts'

export function createTaskTools(ports: TaskToolPorts): ToolFamily {
  const plain = [createTaskGetTool, createTaskListTool, createGroupListTool, createTaskCreateTool].map((create) =>
    create(ports),
  )
  // These factories return a tool paired with an executor. Both halves must be passed on, as the
  // executor carries out a request once it is approved.
  const gated = [createTaskUpdateTool, createTaskArchiveTool, createTaskFamilyTool].map((create) => create(ports))
  return { tools: [...plain, ...gated.map(({ tool }) => tool)], executors: gated.map(({ executor }) => executor) }
}
