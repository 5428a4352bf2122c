/*
 * Builds the handlers for groups, projects, dashboard views and orders. Group requests are checked
 * here and handed to the group service, while project requests go straight to the database and
 * then report to telemetry. Both ways of changing an existing project end in one helper, which
 * treats a missing project as an error. Telemetry is optional and is called after the write, so a
 * write that throws reports nothing.
 */
import { z } from 'zod'
import { CodedError } from '#common/server/coded-error.ts'
import type { Project } from '#common/tasks/organising.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, orNull } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

const ids = z.array(id)
const projectName = z.string().trim().min(1)
/**
 * Null and undefined both pass. A string is limited to 64 characters, but its format is not
 * checked.
 */
const color = z.string().max(64).nullish()
/**
 * Exactly one side must be given. Since both objects are strict, { after: 'a', before: 'b' } fails
 * each of them: either one sees the other key as unknown.
 */
const anchor = z.union([z.strictObject({ after: id }), z.strictObject({ before: id })])

/**
 * Requests about groups, projects, and the dashboard's views with their orders. The services for views and orders check
 * their arguments themselves.
 */
export const createOrganisingHandlers = ({
  dashboardViews,
  db,
  taskGroups,
  taskOrder,
  telemetry,
}: Pick<BackendServices, 'dashboardViews' | 'db' | 'taskGroups' | 'taskOrder' | 'telemetry'>) => {
  // Takes the result of a write that has already run. Undefined stands for a project that does not
  // exist and becomes a not-found error, so no event is sent for it.
  function updated(projectId: string, project: Project | undefined): Project {
    if (!project) throw new CodedError('project_not_found', `Project not found: ${projectId}`, { kind: 'not-found' })
    telemetry?.track('projectUpdated', { projectId, repoCount: project.repos.length })
    return project
  }

  // The spread services come first, so a handler written out below would win over one of the same
  // name in them.
  return {
    ...dashboardViews,
    ...taskOrder,
    listTaskGroups: taskGroups.listTaskGroups,
    createTaskGroup: checked(
      [z.object({ name: z.string(), color, taskIds: ids.optional() })],
      taskGroups.createTaskGroup,
    ),
    updateTaskGroup: checked(
      [id, z.object({ name: z.string(), color, archived: z.boolean() }).partial()],
      taskGroups.updateTaskGroup,
    ),
    deleteTaskGroup: checked([id], taskGroups.deleteTaskGroup),
    setTaskGroup: checked([ids, orNull(id)], taskGroups.setTaskGroup),
    reorderTaskGroup: checked([id, anchor], taskGroups.reorderTaskGroup),

    listProjects: () => db.listProjects(),
    createProject: checked([projectName, ids], (name, repoIds) => {
      const project = db.createProject(name, repoIds)
      // The count is taken from the request's list, whereas `updated` counts the repositories of
      // the project it was given.
      telemetry?.track('projectCreated', { projectId: project.id, repoCount: repoIds.length })
      return project
    }),
    updateProject: checked([id, z.object({ name: projectName.optional() })], (projectId, patch) =>
      updated(projectId, db.updateProject(projectId, patch)),
    ),
    setProjectRepoMembership: checked([id, id, z.boolean()], (projectId, repoId, member) =>
      updated(projectId, db.setProjectRepoMembership(projectId, repoId, member)),
    ),
    deleteProject: checked([id], (projectId) => {
      db.deleteProject(projectId)
      telemetry?.track('projectDeleted', { projectId })
    }),
  } satisfies HandlerSet<'app'>
}
