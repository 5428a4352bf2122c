/*
 * Turns a composer's draft into the record that the back end holds, and back. Reading checks the
 * metadata field by field and leaves out what has the wrong shape, so an odd record still yields a
 * draft. Writing leaves out files that are not ready, and answers nothing when no work would
 * remain. Merging joins the stored files with the uploads that only this page knows of.
 */
import { isRecord, recordOf, recordsOf, type JsonRecord } from '#common/json/read.ts'
import { parseBranchTarget, type BranchTarget } from '#common/links/branch-target.ts'
import type { TaskDraft } from '#common/records/task-draft.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'

/**
 * A file is ready when it has a `path` and no `status`. Only ready files are stored; the others
 * live in this page alone.
 */
export interface DraftAttachment {
  id: string
  name: string
  mimeType: string
  /** Missing until the back end has the file. */
  path?: string
  status?: string
  uploaded?: true
}

/** The session that a draft continues from. */
export interface DraftSource {
  sessionId: string
  title: string
  include: boolean
  adapterId?: string
  boundary?: { sourceLastSeq: number; sourceEpoch: string }
  firstPrompt?: string
}

/** What an agent is told that goes on from another session, when the person says nothing. */
export const continuationPrompt = 'Continue this work from where the previous session left off.'

/** New work for a task, as its composer holds it. */
export interface ComposerDraft {
  text: string
  attachments: readonly DraftAttachment[]
  agent?: LaunchOverrides & {
    adapterId?: string
    /**
     * `null` is stored and read back as such, and stays distinct from a missing field.
     */
    accountId?: string | null
    /** The preset that the choices came from. */
    presetId?: string
    presetEdited?: boolean
  }
  agentChosen?: true
  workdirKey?: string
  strategy?: 'acp' | 'terminal'
  branchTarget?: BranchTarget
  taskContext?: false
  dashboardTabOpen?: boolean
  dashboardTabActive?: true
  /**
   * Read back as a pair: if either id is missing or no text, both are dropped.
   */
  startIds?: { sessionId: string; initialPromptId: string }
  /** What stood in the draft when its session was asked for. */
  startedText?: string
  /** The ids of the attachments that went with it. */
  startedFiles?: readonly string[]
  reviewItemIds?: readonly string[]
  source?: DraftSource
}

/**
 * One shared list, so that drafts without files hold the same reference and a comparison by
 * identity sees no change.
 */
const noAttachments: readonly DraftAttachment[] = []
export const emptyDraft: ComposerDraft = { text: '', attachments: noAttachments }

const isText = (value: unknown): value is string => typeof value === 'string'
const isTextList = (value: unknown): value is string[] => Array.isArray(value) && value.every(isText)
const isFlag = (value: unknown): value is boolean => typeof value === 'boolean'

export function fromStored(record: Omit<TaskDraft, 'metadata'> & { metadata?: JsonRecord }): ComposerDraft {
  const stored = record.metadata ?? {}
  const { workdirKey, strategy, dashboardTabOpen, reviewItemIds, startedText, startedFiles } = stored
  const { sessionId, initialPromptId } = recordOf(stored.startIds) ?? {}
  const agent = parseAgent(stored.agent)
  const branchTarget = parseBranchTarget(stored.branchTarget)
  const source = parseDraftSource(stored.source)
  // Spreading `false` or `undefined` adds no key, so a rejected field is absent and not present as
  // `undefined`. The checks go by type: an empty `workdirKey` is still a text and stays.
  return {
    text: record.text,
    attachments: record.attachments as DraftAttachment[],
    ...(agent && { agent }),
    ...(stored.agentChosen === true && { agentChosen: true }),
    ...(isText(workdirKey) && { workdirKey }),
    ...((strategy === 'acp' || strategy === 'terminal') && { strategy }),
    ...(branchTarget && { branchTarget }),
    ...(stored.taskContext === false && { taskContext: false }),
    ...(isFlag(dashboardTabOpen) && { dashboardTabOpen }),
    ...(stored.dashboardTabActive === true && { dashboardTabActive: true }),
    ...(isText(sessionId) && isText(initialPromptId) && { startIds: { sessionId, initialPromptId } }),
    ...(isText(startedText) && { startedText }),
    ...(isTextList(startedFiles) && { startedFiles }),
    ...(isTextList(reviewItemIds) && { reviewItemIds }),
    ...(source && { source }),
  }
}

/** What the back end is to hold. Nothing for a draft with settings alone: nobody would miss it on another device. */
export function toStored({ text, attachments: live, ...metadata }: ComposerDraft): TaskDraft | undefined {
  const attachments = live
    .filter(({ path, status }) => path !== undefined && status === undefined)
    .map(({ id, name, mimeType, path, uploaded }) => ({ id, name, mimeType, path, ...(uploaded && { uploaded }) }))
  // Attachments are counted after the filter: a draft with nothing but an unfinished upload
  // answers `undefined`. Of the settings, only an open dashboard tab is enough to keep a draft
  // without work.
  const hasWork = text || attachments.length || metadata.reviewItemIds?.length || metadata.source
  return hasWork || metadata.dashboardTabOpen ? { text, metadata, attachments } : undefined
}

/**
 * All or nothing: one field of the wrong type discards the whole choice. `{ adapterId: 'x',
 * presetEdited: 'yes' }` gives `undefined`, while `{ adapterId: 'x', other: 1 }` gives `{
 * adapterId: 'x' }`.
 */
function parseAgent(raw: unknown): ComposerDraft['agent'] {
  if (!isRecord(raw)) return undefined
  const holds = (check: (value: unknown) => boolean) => (value: unknown) =>
    isRecord(value) && Object.values(value).every(check)
  const holdsOptions = holds((value) => isText(value) || isFlag(value))
  // These names are also the list of what is read: a field that is not here is stored but lost on
  // the way back.
  const checks = {
    adapterId: isText,
    accountId: (value: unknown) => value === null || isText(value),
    modelId: isText,
    modeId: isText,
    configOverrides: holdsOptions,
    launchConfigOverrides: holdsOptions,
    mcpServers: holds(isFlag),
    presetId: isText,
    presetEdited: isFlag,
  }
  // Only `undefined` counts as missing. A `null` is checked, and passes for `accountId` alone.
  const present = Object.entries(checks).filter(([name]) => raw[name] !== undefined)
  if (!present.every(([name, check]) => check(raw[name]))) return undefined
  return Object.fromEntries(present.map(([name]) => [name, raw[name]]))
}

export function parseDraftSource(raw: unknown): DraftSource | undefined {
  const { sessionId, title, include, adapterId, boundary, firstPrompt } = recordOf(raw) ?? {}
  // Without these three there is no source; a faulty optional field is merely left out.
  if (!isText(sessionId) || !isText(title) || !isFlag(include)) return undefined
  // Half a boundary is dropped. The number is checked by type, so a sequence of 0 counts.
  const { sourceLastSeq, sourceEpoch } = recordOf(boundary) ?? {}
  return {
    sessionId,
    title,
    include,
    ...(isText(adapterId) && { adapterId }),
    ...(typeof sourceLastSeq === 'number' && isText(sourceEpoch) && { boundary: { sourceLastSeq, sourceEpoch } }),
    ...(isText(firstPrompt) && { firstPrompt }),
  }
}

/** The stored files, with what this page knows of them, and then those that it is still uploading. */
export function mergeStoredAttachments(
  stored: readonly unknown[],
  live: readonly DraftAttachment[],
): readonly DraftAttachment[] {
  const liveById = new Map(live.map((attachment) => [attachment.id, attachment]))
  const kept = recordsOf(stored).flatMap(({ id, name, mimeType, path, uploaded }): DraftAttachment[] => {
    if (!isText(id) || !isText(name) || !isText(mimeType) || !isText(path)) return []
    // The stored record decides about `uploaded`, so the page's own mark is taken out first. What
    // else the page knows, such as `status`, survives; the stored name, type and path win.
    const { uploaded: _uploaded, ...known } = liveById.get(id) ?? { uploaded: undefined }
    return [{ ...known, id, name, mimeType, path, ...(uploaded === true && { uploaded }) }]
  })
  // A live file that is ready but not among the stored ones is dropped, since the stored list
  // decides about finished files. One that is stored and still has a `status` is in `kept` already
  // and must not appear twice.
  const underWay = live.filter(
    ({ id, path, status }) => (path === undefined || status !== undefined) && !kept.some((each) => each.id === id),
  )
  return kept.length + underWay.length === 0 ? noAttachments : [...kept, ...underWay]
}
