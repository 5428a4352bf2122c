/*
 * Builds the tools that read, write, delete, list and restore the notes of a task, plus the
 * executor for restores that a person has to approve. A call first turns its note id into a note
 * head, which carries the current text, version and owning task; the family, version and text
 * checks then run against that head before anything changes. Writes, deletions and restores go
 * through the note writer with a source made from the calling session. A restore outside the
 * caller's family becomes an approval request that records the version it was based on, and the
 * executor compares that version again before it acts.
 */
import { z } from 'zod'
import { entityLink } from '#common/links/entity-link.ts'
import type { NoteHead } from '#common/tasks/notes.ts'
import { noteHeadings, replaceNoteSection } from '#backend/agents/sessions/context/note-sections.ts'
import type { TaskNoteWriter } from '#backend/tasks/content/note-writer.ts'
import type { TaskContextStore } from '#backend/tasks/service/task-context-store.ts'
import { changeSourceOf } from '../ports/content/task-content-port.ts'
import { listAnswer, recordAnswer, recordText, textAnswer } from '../server/answers.ts'
import { approvalToolResult, defineExecutor } from '../server/gated.ts'
import { cutPage, pagingArguments } from '../server/paging.ts'
import { badArgument, unknownId } from '../server/refusals.ts'
import { defineTool, type ToolFamily } from '../server/tool.ts'
import { resolveTaskId, taskIdArgument } from '../tasks/task-target.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'
import { ToolError } from '../tool-error.ts'
import { isInFamily, requireFamily, type ContentGround } from './content-ports.ts'

export interface NotePorts extends ContentGround {
  taskNotes: TaskNoteWriter
  taskContext: Pick<TaskContextStore, 'updateItem' | 'ackItemNotified'>
}

/** The longest note that is answered whole. Agent programs cut longer answers of a tool, or refuse them. */
const maxReadChars = 40_000

const noteIdArgument = z.string().describe('The note (note:…), from task_get.')
const versionArgument = z.int().min(0)

/**
 * Any falsy title falls through, so an empty string gets a readable name too: a prompt note
 * becomes "Prompt" and any other "Untitled note".
 */
const titleOf = ({ title, origin }: Pick<NoteHead, 'title' | 'origin'>) =>
  title || (origin === 'prompt' ? 'Prompt' : 'Untitled note')

/**
 * The shared answer for an added, changed or restored note. Id and version come from the item that
 * the writer returned, not from the head read before the change, so the caller learns the version
 * to build its next call on.
 */
const written = ({ id, version }: { id: string; version: number }, status: string) => ({
  id: typedId('note', id),
  status,
  version,
  url: entityLink('note', id),
})

export function createNoteTools(ports: NotePorts): ToolFamily {
  const { db, approvals, taskNotes, taskContext } = ports

  // Deleted notes pass here, because history, restore, delete and reading an earlier version have
  // to work on them. Callers that need a note with current text use requireLiveNote instead.
  function requireNote(argument: string): NoteHead {
    const { raw } = parseToolId(argument, 'note', 'noteId')
    const note = db.findNoteHead(raw)
    if (!note) throw unknownId('note', raw, 'task_get')
    return note
  }

  function requireLiveNote(argument: string): NoteHead {
    const note = requireNote(argument)
    if (!note.deleted) return note
    throw new ToolError(
      `${typedId('note', note.id)} was deleted. task_note_history lists its versions, and task_note_restore brings one back.`,
    )
  }

  // A version can exist without text: a revision marked as deleted is refused just like a version
  // number that was never written. Code after this call can therefore rely on the revision holding
  // real content.
  function requireRevision({ id, taskId }: NoteHead, version: number) {
    const revision = db.getNoteRevision(taskId, id, version)
    if (revision && !revision.deleted) return revision
    throw badArgument(
      `${typedId('note', id)} has no text at version ${version}. Pass a version from task_note_history.`,
    )
  }

  // Without an expected version there is nothing to compare, so the call passes. Otherwise the
  // match must be exact: with the note at 5, both 4 and 6 are refused.
  function requireVersion({ id, version }: NoteHead, expected: number | undefined): void {
    if (expected === undefined || expected === version) return
    throw new ToolError(
      `${typedId('note', id)} is at version ${version} now, not ${expected}, so nothing was changed. Read it with task_note_read, then call again with expectedVersion ${version}.`,
      'versionConflict',
    )
  }

  const read = defineTool({
    name: 'task_note_read',
    description: 'Reads a note of a task: a record with its version, then its markdown.',
    readOnly: true,
    inputSchema: {
      noteId: noteIdArgument,
      section: z.string().optional().describe('Only the part under the heading with this text.'),
      version: versionArgument.optional().describe('An earlier version, from task_note_history.'),
      offset: z.int().min(0).default(0).describe('The nextOffset of an earlier answer, to read on in a long note.'),
    },
    handler({ noteId, section, version, offset }, { callerSessionId }) {
      // An explicit version goes through requireNote, so the old text of a deleted note stays
      // readable; without one, the note must still be live.
      const note = version === undefined ? requireLiveNote(noteId) : requireNote(noteId)
      const shown = version === undefined ? note : requireRevision(note, version)
      const text = section === undefined ? shown.content : sectionOf(shown.content, section)
      // Offsets count characters of the text being answered, so reading on in a section means
      // passing the same section again. With 100,000 characters, offset 0 gives nextOffset 40,000,
      // then 80,000; there end is 120,000, past the text, and nextOffset stays undefined.
      const end = offset + maxReadChars
      const isOwnTask = db.getSessionMetadata(callerSessionId)?.taskId === note.taskId
      // The current version counts as seen by the session only if the note belongs to its own
      // task, no section was picked and this page reaches the end of the text. Acknowledging a
      // partial or older reading would hide text from a session that never got it.
      if (isOwnTask && shown === note && section === undefined && end >= text.length) {
        taskContext.ackItemNotified(callerSessionId, note.id, note.version)
      }
      const header = recordText({
        id: typedId('note', note.id),
        taskId: typedId('task', note.taskId),
        title: titleOf({ ...note, title: shown.title }),
        version: shown.version,
        currentVersion: shown.version === note.version ? undefined : note.version,
        archived: note.archived || undefined,
        url: entityLink('note', note.id),
        nextOffset: end < text.length ? end : undefined,
      })
      return textAnswer(`${header}\n${text.slice(offset, end)}`)
    },
  })

  const write = defineTool({
    name: 'task_note_write',
    description:
      "Adds a markdown note to a task, or with noteId changes one. The user and the task's other sessions see it; every version is kept.",
    inputSchema: {
      noteId: z.string().optional().describe('The note to change (note:…). Leave it out to add one.'),
      taskId: taskIdArgument,
      title: z.string().optional().describe('A short title.'),
      content: z.string().optional().describe('Markdown: the whole text, unless you pass append or section.'),
      append: z.boolean().optional().describe('true adds content at the end of the note.'),
      section: z
        .string()
        .optional()
        .describe('A heading: content replaces what stands under it, or becomes a new section.'),
      expectedVersion: versionArgument
        .optional()
        .describe('The version you read. Required to replace the whole text, so that no edit of the user is lost.'),
    },
    handler({ noteId, taskId: task, title, content, append, section, expectedVersion }, { callerSessionId }) {
      if (append && section !== undefined) throw badArgument('Pass append or section, not both.')
      // Catches a section made only of hash signs and spaces, such as "## ", which would name no
      // heading. When section is absent the chain gives undefined, which is not an empty string,
      // so the call goes on.
      if (section?.replace(/#/g, '').trim() === '') throw badArgument('section is empty. Pass the text of a heading.')
      const source = changeSourceOf(callerSessionId)
      // Computes the complete new text, since the store is given whole content and not a delta.
      // Appending "b" to "a\n" gives "a\n\nb": trailing space is trimmed so that exactly one blank
      // line separates the parts. Appending to a blank note gives the new text alone.
      const edited = (before: string, text: string) => {
        if (section !== undefined) return replaceNoteSection(before, section, text)
        return append && before.trim() ? `${before.trimEnd()}\n\n${text}` : text
      }

      // A new note goes through the same edit step with an empty starting text, so section still
      // puts the content under a heading, while append makes no difference.
      if (noteId === undefined) {
        if (!content?.trim()) throw badArgument('A new note needs content. Pass content, or noteId to change a note.')
        const taskId = resolveTaskId(db, callerSessionId, task)
        requireFamily(ports, callerSessionId, taskId)
        return recordAnswer(written(taskNotes.add(taskId, { title, content: edited('', content) }, source), 'added'))
      }

      const note = requireLiveNote(noteId)
      // The family check uses the task that holds the note, taken from its head, so a caller
      // cannot reach a foreign note by naming a task of its own.
      requireFamily(ports, callerSessionId, note.taskId)
      if (content === undefined && title === undefined) throw badArgument('Pass content or title, or both.')
      // Append and section edits build on the current text and keep the rest of it, so they may go
      // without a version. A whole replacement discards what is there, and the version shows which
      // text the caller meant to replace.
      if (content !== undefined && !append && section === undefined && expectedVersion === undefined) {
        throw badArgument(
          'Replacing the whole text needs expectedVersion. Pass the version from task_note_read, or use append or section.',
        )
      }
      requireVersion(note, expectedVersion)
      // Undefined content means that only the title changes. It must not become an empty string,
      // because the comparison below takes undefined as "same as now" but an empty string as a
      // real edit.
      const patch = { title, content: content === undefined ? undefined : edited(note.content, content) }
      if ((patch.content ?? note.content) === note.content && (title ?? note.title) === note.title) {
        return recordAnswer({ id: typedId('note', note.id), version: note.version, unchanged: true })
      }
      // An author who has not seen the last version must still be told of it.
      const known = db.getSessionMetadata(callerSessionId)?.contextNotifiedItems?.[note.id]
      // A given expectedVersion has already matched the note, so it proves knowledge of the newest
      // text; otherwise the last version notified to the session decides. If the session was told
      // of 4, the note is at 5 and it appends without a version, this is false, and the writer
      // gets a source without the session. The stored provenance still names the real source.
      const hasSeenAll = expectedVersion !== undefined || known === note.version
      // The patch was computed from note.content, so the store is given the version of that
      // content even when the caller passed none.
      const item = taskNotes.edit(note.taskId, hasSeenAll ? source : { addedBy: 'agent' }, () =>
        taskContext.updateItem(note.taskId, note.id, patch, { expectedVersion: note.version, provenance: source }),
      )
      return recordAnswer(written(item, 'changed'))
    },
  })

  const remove = defineTool({
    name: 'task_note_delete',
    description: 'Deletes a note. Its versions stay, so task_note_restore can bring it back.',
    inputSchema: { noteId: noteIdArgument },
    handler({ noteId }, { callerSessionId }) {
      const { id, taskId, deleted } = requireNote(noteId)
      requireFamily(ports, callerSessionId, taskId)
      // Deleting twice is harmless: an already deleted note is not removed again, and the answer
      // marks it as unchanged.
      if (!deleted) taskNotes.remove(taskId, id, changeSourceOf(callerSessionId))
      return recordAnswer({ id: typedId('note', id), status: 'deleted', unchanged: deleted || undefined })
    },
  })

  const history = defineTool({
    name: 'task_note_history',
    description: "Lists the versions of a note, newest first; without noteId, a task's notes, deleted ones too.",
    readOnly: true,
    inputSchema: { noteId: noteIdArgument.optional(), taskId: taskIdArgument, ...pagingArguments() },
    handler(args, { callerSessionId }) {
      const note = args.noteId === undefined ? undefined : requireNote(args.noteId)
      // With noteId the rows are revisions of that note, and taskId is not consulted; without it
      // they are the task's notes in the order the database gives. Sorting descending puts
      // versions 1, 2, 3 out as 3, 2, 1. The author is the session when one is recorded, else the
      // kind of actor.
      const all: object[] = note
        ? db
            .listNoteRevisions(note.taskId, note.id)
            .toSorted((one, other) => other.version - one.version)
            .map(({ version, title, deleted, actorKind, actorSessionId, writtenAt, size }) => ({
              version,
              title: title || undefined,
              deleted: deleted || undefined,
              by: actorSessionId ? typedId('session', actorSessionId) : actorKind,
              writtenAt,
              size,
            }))
        : db.listNoteHistorySummaries(resolveTaskId(db, callerSessionId, args.taskId)).map((each) => ({
            id: typedId('note', each.id),
            title: titleOf(each),
            version: each.version,
            deleted: each.deleted || undefined,
            archived: each.archived || undefined,
            updatedAt: each.updatedAt,
          }))
      const { header, rows } = cutPage('task_note_history', all, args)
      return listAnswer(header, rows)
    },
  })

  // Here expectedVersion is required, although the tool's own argument is optional: the handler
  // fills it with the note's current version.
  const restoreArgs = z.object({ noteId: z.string(), version: z.int(), expectedVersion: z.int() })

  // The one place that restores, shared by the direct path inside the family and by the approved
  // executor, so both give the same answer. It does no checks of its own; its callers must have
  // compared the version first.
  function noteRestore(sessionId: string, taskId: string, revision: z.infer<typeof restoreArgs>) {
    const item = taskNotes.restore(taskId, revision, changeSourceOf(sessionId))
    return { ...written(item, 'restored'), restoredVersion: revision.version }
  }

  // Answers null when the restore may go ahead, else the sentence that explains the refusal. The
  // id is the raw one, without its type prefix, as the approval arguments store it.
  function checkNote(noteId: string, shownVersion: number): string | null {
    const note = db.findNoteHead(noteId)
    if (!note) return `${typedId('note', noteId)} went with its task, so nothing was restored.`
    if (note.version === shownVersion) return null
    return `${typedId('note', noteId)} changed since the user was asked (it is at version ${note.version} now), so nothing was restored.`
  }

  const restore = defineTool({
    name: 'task_note_restore',
    description:
      'Makes an earlier version of a note, also of a deleted one, its newest. Outside your family the user is asked.',
    inputSchema: {
      noteId: noteIdArgument,
      version: versionArgument.describe('The version to bring back, from task_note_history.'),
      expectedVersion: versionArgument.optional().describe('The newest version that you know of.'),
    },
    handler({ noteId, version, expectedVersion }, { callerSessionId }) {
      const note = requireNote(noteId)
      requireVersion(note, expectedVersion)
      // Looking up the revision before anything is requested means the person is never asked about
      // a version without text. Its content also goes into the request as what the person gets to
      // see.
      const { content } = requireRevision(note, version)
      if (version === note.version) return recordAnswer({ id: typedId('note', note.id), version, unchanged: true })
      // Pins the request to the state it was made in. Restoring version 3 of a note at version 7
      // stores 3 and 7; if an edit makes it 8 before the person decides, checkNote finds 8 against
      // 7 and nothing is restored.
      const args = { noteId: note.id, version, expectedVersion: note.version }
      if (isInFamily(ports, callerSessionId, note.taskId)) {
        return recordAnswer(noteRestore(callerSessionId, note.taskId, args))
      }
      return approvalToolResult(
        approvals.request({
          requesterSessionId: callerSessionId,
          kind: 'task-note-restore',
          args,
          preconditions: { noteVersion: { version: note.version } },
          facts: { kind: 'task-note-restore', name: titleOf(note), text: content },
        }),
      )
    },
  })

  const restoreExecutor = defineExecutor({
    kind: 'task-note-restore',
    args: restoreArgs,
    preconditions: z.object({ noteVersion: z.object({ version: z.int() }).optional() }),
    // When the precondition is absent, the version in the arguments stands in for it. The handler
    // sets both from the same head, so they agree.
    recheck: ({ noteId, expectedVersion }, { noteVersion }) =>
      checkNote(noteId, noteVersion?.version ?? expectedVersion),
    execute(args, requesterSessionId) {
      // Checks once more at the moment of writing, as the note may have moved since the recheck.
      // It also makes the non-null assertion below hold: null from checkNote means that the head
      // exists, and nothing is awaited in between.
      const moved = checkNote(args.noteId, args.expectedVersion)
      if (moved) throw new ToolError(moved)
      return recordText(noteRestore(requesterSessionId, db.findNoteHead(args.noteId)!.taskId, args))
    },
  })

  return { tools: [read, write, remove, history, restore], executors: [restoreExecutor] }
}

/**
 * Returns a heading's line and everything under it, deeper headings included. The wanted text may
 * carry its hash signs, so "## Plan" and "Plan" find the same heading; with duplicates the first
 * wins. Line breaks come out as plain newlines.
 */
function sectionOf(markdown: string, heading: string): string {
  const lines = markdown.split(/\r?\n/)
  const headings = noteHeadings(lines)
  const wanted = heading.replace(/^\s*#+\s/, '').trim()
  const found = headings.find(({ text }) => text === wanted)
  if (!found) {
    const known = headings.map(({ text }) => JSON.stringify(text)).join(', ') || 'none'
    throw badArgument(`The note has no heading "${wanted}". Its headings: ${known}. Pass one, or leave section out.`)
  }
  // The section ends before the next heading of the same or a higher rank. Given "# A", "## B", "#
  // C", asking for A returns A with B, and asking for B stops before C. For the last section next
  // is undefined, so slice runs to the end.
  const next = headings.find(({ index, level }) => index > found.index && level <= found.level)
  return lines.slice(found.index, next?.index).join('\n').trimEnd()
}
