/*
 * Turns the actor fields stored with note revisions into a small union for the views, and that
 * union into translated text. One revision maps to one actor; for a range of versions the actors
 * are merged by key. Session names are passed in, so an agent whose session isn't among them still
 * counts, only without a name.
 */
import type { NoteRevision } from '#common/tasks/notes.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** Who wrote a revision, as a person knows them. */
export type DisplayActor =
  | { kind: 'unknown' | 'user' }
  | { kind: 'agent'; sessionId: string | null; sessionName: string | null }
  /** Orvane itself, for these sessions. */
  | { kind: 'harness'; sessions: { sessionId: string }[] }

export type SessionNames = ReadonlyMap<string, string>

/**
 * A kind other than the three tested here becomes `unknown` and doesn't throw.
 */
export function displayActor(
  { actorKind, actorSessionId: sessionId }: Pick<NoteRevision, 'actorKind' | 'actorSessionId'>,
  names: SessionNames,
): DisplayActor {
  if (actorKind === 'user') return { kind: 'user' }
  if (actorKind === 'agent') return { kind: 'agent', sessionId, sessionName: names.get(sessionId ?? '') ?? null }
  if (actorKind === 'system') return { kind: 'harness', sessions: sessionId === null ? [] : [{ sessionId }] }
  return { kind: 'unknown' }
}

export interface RevisionRange {
  /** Versions, both included. */
  from: number
  to: number
}

/**
 * Agents are told apart by session, not by name, so two sessions with the same label remain two
 * actors. The other kinds have one entry each.
 */
const keyOf = (actor: DisplayActor) => (actor.kind === 'agent' ? `agent:${actor.sessionId}` : actor.kind)

/** Who made the changes of some revisions, each once. Who only ticked boxes counts where nobody did more. */
export function noteChangeActors(
  history: readonly NoteRevision[],
  { from, to }: RevisionRange,
  names: SessionNames,
): DisplayActor[] {
  const inRange = history.filter(({ version }) => version >= from && version <= to)
  const written = inRange.filter(({ checkboxOnly }) => !checkboxOnly)
  const actors = new Map<string, DisplayActor>()
  // If versions 2 and 3 only ticked boxes, the range 2 to 3 names who did that; with a version 4
  // that changed text, the range 2 to 4 names the writer of 4 alone.
  for (const revision of written.length > 0 ? written : inRange) {
    const actor = displayActor(revision, names)
    const known = actors.get(keyOf(actor))
    if (!known) actors.set(keyOf(actor), actor)
    else if (known.kind === 'harness' && actor.kind === 'harness') {
      const isNew = ({ sessionId }: { sessionId: string }) =>
        !known.sessions.some((session) => session.sessionId === sessionId)
      // Changes the actor already in the map. That stays local because `displayActor` builds a new
      // `sessions` array on each call.
      known.sessions.push(...actor.sessions.filter(isNew))
    }
  }
  // A map keeps the order of insertion, so actors come in the order in which `history` first has
  // them.
  return [...actors.values()]
}

export function actorLabelText(t: Translator, actor: DisplayActor): string {
  switch (actor.kind) {
    case 'unknown':
      return t('taskDetail.noteHistory.actor.unknown')
    case 'user':
      return t('taskDetail.noteHistory.actor.user')
    case 'harness':
      return t('taskDetail.noteHistory.actor.harness')
    case 'agent':
      return actor.sessionName === null
        ? t('taskDetail.noteHistory.actor.sessionUnavailable')
        : t('taskDetail.noteHistory.actor.agentSession', { session: actor.sessionName })
  }
}
