import type { UpdateStamp } from '#backend/agents/sessions/update-log/session-update-log.ts'
import { sessionTitleFromPrompt } from '#common/prompts/session-title.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { publishSession } from './handle-state.ts'
import { storeUpdate } from './store-update.ts'
import type { StreamRoom } from './stream-room.ts'

/** The types of updates by which the agent asks the person, or gets an answer. */
const questionTypes = new Set<SessionUpdate['type']>([
  'permission_request',
  'permission_resolved',
  'elicitation_request',
  'elicitation_resolved',
])

/** Handles a new entry in the stream of a live chat: stores it, shows it, and tells whoever follows along. */
export function handleChatUpdate(
  room: StreamRoom,
  id: string,
  update: SessionUpdate,
  { epoch, seq, at, stored }: UpdateStamp & { stored: boolean },
): void {
  const {
    events,
    feeds,
    insights,
    live,
    logger,
    memory,
    observeArtifact,
    observeUpdate,
    operations,
    records,
    search,
    storedLogs,
    touchedWorktrees,
  } = room
  if (operations.isDeleted(id)) return
  const session = live.acp.get(id)
  const isFollowed = !feeds.isOutsidePreview(id)
  const attempt = (message: string, hook: () => void) => {
    try {
      hook()
    } catch (err) {
      logger.warn(message, { sessionId: id, err })
    }
  }

  if (update.type === 'session_update' && update.update.sessionUpdate === 'usage_update') {
    records.noteUsage(id, update.update)
  }
  if (isFollowed) attempt('session update observer failed', () => observeUpdate(id, update, at))
  let isStored = stored
  const store = () => void (isStored ||= session !== undefined && storeUpdate(room, session, update, at))
  // What an Orbiter holds must be found again by the next back end; an agent of our own ends with us anyway.
  const storesFirst = session?.isOrbiterManaged === true
  if (storesFirst) store()
  if (update.type === 'user_prompt' && !memory.begun.has(id)) {
    attempt('session could not be marked as begun', () => noteBegun(room, id, update.text))
  }
  if (update.type === 'turn_complete') attempt('insights turn hook failed', () => insights.turnCompleted(id))
  if (questionTypes.has(update.type)) attempt('insights turn hook failed', () => insights.turnChanged(id))
  events.emit('session-update', { sessionId: id, epoch, seq, update, at })
  const artifact = session && observeArtifact(session, update)
  if (!storesFirst) store()

  const endsTurn = update.type === 'turn_complete' || update.type === 'turn_closed'
  if (endsTurn && isFollowed && session?.canPersistHistory) {
    attempt('transcript search hook failed', () => search.turnLanded(id))
  }
  // Whoever opens a long session later finds it described.
  if (endsTurn) {
    storedLogs
      .prepare(id)
      .catch((err: unknown) => logger.warn('a stored log could not be described', { sessionId: id, err }))
  }
  // The numbers no longer lead to the stored rows.
  if (!isStored && session?.isDurableEpoch && session.epoch === epoch) {
    session.breakDurableEpoch()
    logger.warn('durable log diverged', { sessionId: id, type: update.type })
  }
  if (artifact?.kind === 'published') session?.markPublishedArtifact(artifact.url)
  else if (artifact) session?.unmarkPublishedArtifact(artifact.url)
  if (session && isFollowed) {
    attempt('touched worktrees could not be told', () => touchedWorktrees.observe(session, update))
  }
}

/** Names a session after its first prompt, until the agent has a title for the conversation, or the user a name. */
function noteBegun(room: StreamRoom, id: string, prompt: string): void {
  const { db, live, memory } = room
  db.markSessionHasMessages(id)
  memory.begun.add(id)
  const session = live.acp.get(id)
  if (!session || session.hasResolvedTitle || session.label !== session.adapterName) return
  session.label = sessionTitleFromPrompt(prompt) || session.label
  publishSession(room, id)
}
