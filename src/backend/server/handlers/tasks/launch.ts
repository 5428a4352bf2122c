/*
 * Maps launch, session, naming and model-key requests onto four backend services. Entries built
 * with `checked` list one schema for each positional argument, and the function behind it gets
 * what those schemas describe. The two stored-conversation entries share one function that does
 * its own validation, and the status entry takes no input. Nothing is kept here between requests,
 * so state and failures belong to the services.
 */
import { z } from 'zod'
import type { ResumableSessionInput } from '#common/tasks/launch.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optionalText, orNull } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'
import { requireValid, validateDiscoveredConversation } from '../request-checks.ts'
import { expandInput, launchInput } from './launch-schemas.ts'

const text = z.string().optional()

/** Requests for launching tasks, making tasks of conversations, and naming them. */
export const createLaunchHandlers = ({
  launcher,
  modelEndpoints,
  sessionTasks,
  taskNaming,
}: Pick<BackendServices, 'launcher' | 'modelEndpoints' | 'sessionTasks' | 'taskNaming'>) => {
  function fromStoredConversation(input: ResumableSessionInput) {
    // This entry has no schema around it, so the check has to come before any field is read.
    requireValid(validateDiscoveredConversation(input))
    const { adapterId, sessionId, cwd, accountId = null, conversationScope, resumeSource, title, projectId } = input
    // Bad naming details do not stop the request: a title of 42 becomes '', and a `projectId` that
    // the schema refuses becomes undefined, because a failed `safeParse` carries no data.
    const named = { title: typeof title === 'string' ? title : '', projectId: id.safeParse(projectId).data }
    // Picking the fields by name keeps whatever else the input carries from reaching the service.
    const conversation = { adapterId, sessionId, cwd, accountId, conversationScope, resumeSource }
    return sessionTasks.fromStoredConversation({ ...conversation, ...named })
  }

  return {
    launchTask: checked([launchInput], async (input) => (await launcher.launch(input)).result),
    expandTask: checked([expandInput], async (input) => (await launcher.expand(input)).result),
    retryTaskLaunch: checked([id, id, optionalText], (...args) => launcher.retry(...args)),
    getTaskStartFailures: checked([id], (taskId) => launcher.listStartFailures(taskId)),
    cancelTaskSignInWait: checked([id], (taskId) => launcher.cancelSignInWait(taskId)),
    orvaneizeExternalSession: checked([z.object({ sessionId: id, name: text, projectId: id.nullish() })], (input) =>
      sessionTasks.fromLiveSession(input),
    ),
    orvaneizeStoredSession: fromStoredConversation,
    orvaneizeResumableSession: fromStoredConversation,

    suggestTaskName: checked([id], taskNaming.suggestName),
    suggestBranchName: checked(
      [z.object({ prompt: z.string(), taskId: text, repoId: text, identifier: text })],
      taskNaming.suggestBranchName,
    ),
    setModelKey: checked([orNull(z.string())], modelEndpoints.setKey),
    getModelStatus: () => ({ configured: modelEndpoints.isConfigured(), hasKey: modelEndpoints.hasKey() }),
  } satisfies HandlerSet<'app'>
}
