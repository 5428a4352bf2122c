/*
 * Starts a chat of the docked assistant through the ordinary session start, in a fixed workspace
 * and without a task. The user's location goes into the shared memory first, then the staged
 * uploads are copied into the session's own folder, then the session starts. The staged originals
 * are removed only once that start has succeeded.
 */
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { parsePanelLocation } from '#backend/agents/sessions/context/panel-location.ts'
import {
  copyStagedUploads,
  removeStagedUpload,
  sessionAttachmentFolder,
} from '#backend/storage/attachments/attachment-files.ts'
import { isSessionId } from '#common/records/session-id.ts'
import { invalidRequest, CodedError } from '#common/server/coded-error.ts'
import type { StartSessionRequest, StartSessionResult } from '#common/session/start-request.ts'
import type { NamingRoom } from './naming-room.ts'

/** What a chat of the docked assistant is started with. */
export interface PanelChatRequest extends Pick<
  StartSessionRequest,
  | 'sessionId'
  | 'adapterId'
  | 'accountId'
  | 'overrides'
  | 'preset'
  | 'initialPrompt'
  | 'initialPromptId'
  | 'attachments'
  | 'sourceSessionId'
  | 'sourceLastSeq'
  | 'sourceEpoch'
  | 'origin'
> {
  location?: unknown
  asker?: unknown
  callerId?: string
}

export async function startPanelSession(
  { attachmentRootOf, db, logger, memory, panelChats, starting }: NamingRoom,
  request: PanelChatRequest,
): Promise<StartSessionResult> {
  if (!panelChats) {
    throw new CodedError('panel_unavailable', 'Ask Orvane chats are unavailable in this session.', {
      kind: 'unavailable',
    })
  }
  const { location, asker, callerId, sessionId: asked, attachments: uploads = [], ...launch } = request
  // The id becomes part of a folder path that the error path deletes recursively, so its form is
  // checked before any path is built.
  if (asked !== undefined && !isSessionId(asked)) {
    throw invalidRequest('A session id is a UUID')
  }
  const sessionId = asked ?? randomUUID()
  const isKnown = db.getSessionMetadata(sessionId) !== undefined
  const { stagingRoot, workspace } = panelChats
  const folder = sessionAttachmentFolder(attachmentRootOf(null), sessionId)
  // A session that already has a row keeps the location it holds. For a new one the entry exists
  // before startSession runs, so a lookup during the start finds it.
  if (!isKnown)
    memory.panelLocations.set(sessionId, { location: parsePanelLocation(location, sessionId), asker, callerId })
  try {
    const { attachments, missing, stagedSources } = await copyStagedUploads(stagingRoot, folder, uploads, logger)
    const started = await starting.startSession({
      ...launch,
      sessionId,
      attachments,
      taskId: null,
      worktreePath: workspace,
      repoId: '',
      worktreeId: '',
      strategy: 'acp',
      taskContext: false,
      scope: 'panel',
    })
    for (const source of stagedSources) {
      // The chat has started by now. An uncaught error here would land in the catch below and
      // report a failed start.
      await removeStagedUpload(stagingRoot, source).catch((err: unknown) =>
        logger.warn('failed to remove a staged upload after the chat started', { dir: source, err }),
      )
    }
    return { ...started, ...(missing.length > 0 && { stagedMissing: missing }) }
  } catch (err) {
    // The row is looked up again because the start may have stored one before it failed. Such a
    // session, like one known before, keeps its location and folder.
    if (!db.getSessionMetadata(sessionId)) {
      memory.panelLocations.delete(sessionId)
      await rm(folder, { recursive: true, force: true })
    }
    throw err
  }
}
