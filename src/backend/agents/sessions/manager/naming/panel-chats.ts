import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import { accountSlotOf } from '#backend/agents/launch/accounts.ts'
import { AdapterAuthRequiredError } from '#backend/agents/launch/launch-errors.ts'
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
  if (asked !== undefined && !isSessionId(asked)) {
    throw invalidRequest('A session id is a UUID')
  }
  const sessionId = asked ?? randomUUID()
  const isKnown = db.getSessionMetadata(sessionId) !== undefined
  const { stagingRoot, workspace } = panelChats
  const folder = sessionAttachmentFolder(attachmentRootOf(null), sessionId)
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
      await removeStagedUpload(stagingRoot, source).catch((err: unknown) =>
        logger.warn('failed to remove a staged upload after the chat started', { dir: source, err }),
      )
    }
    return { ...started, ...(missing.length > 0 && { stagedMissing: missing }) }
  } catch (err) {
    if (!db.getSessionMetadata(sessionId)) {
      memory.panelLocations.delete(sessionId)
      await rm(folder, { recursive: true, force: true })
    }
    throw err
  }
}

export interface SignInBlock {
  accountId: string | null
  /** Which sign-in is missing, as the user knows it. Null: none is. */
  agentLabel: string | null
}

/** Whether an agent that starts with nobody there would wait for a sign-in. Undefined when that can't be told. */
export async function unattendedSignInBlock(
  { launching, logger }: NamingRoom,
  adapterId: string,
  accountId: string | null,
): Promise<SignInBlock | undefined> {
  const { accounts, getAdapterMap, preflight, prepareAgent, signIns } = launching
  const adapter = getAdapterMap().get(adapterId)
  if (!adapter || effectiveStrategy(adapter) === 'terminal') return undefined
  const account = accounts.effectiveAccount(adapterId, accountId)
  const slot = accountSlotOf(adapterId, account)
  const generation = signIns.generation(slot)
  /** A sign-in or sign-out since the check began makes its answer an old one. */
  const isCurrent = () => signIns.generation(slot) === generation
  try {
    await prepareAgent(adapterId, { accountId: account })
    const isSignedIn = await preflight.preflightAdapterAuth(
      adapter,
      (id) => signIns.advertisedMethods(id),
      logger.child(adapterId),
      { cacheKey: slot, extraEnv: accounts.spawnEnv(adapterId, account), accountId: account },
    )
    if (isSignedIn && isCurrent()) signIns.recordSignedIn(slot)
    return { accountId: account, agentLabel: null }
  } catch (err) {
    if (!(err instanceof AdapterAuthRequiredError)) return undefined
    if (isCurrent()) signIns.recordNeedsSignIn(slot)
  }
  const label = accounts.owned(adapterId, account)?.label
  const isDefault = account === null && adapter.supportsMultiAccount === true
  const suffix = label ? ` (${label})` : isDefault ? ' (default account)' : ''
  return { accountId: account, agentLabel: adapter.name + suffix }
}
