/*
 * Checks the raw input for a new comment and turns it into a database row. `readNewReviewItem`
 * must come first, because `newItemRow` trusts the types and does no checks of its own. Oversized
 * bodies are refused, but overlong quotes and excerpts are cut. A comment on a note is stored in
 * the same columns as one on a file, with fixed values where a file's details would be.
 */
import { isRecord, type JsonRecord } from '#common/json/read.ts'
import type { NewReviewItem, ReviewItem } from '#common/reviews/review-item.ts'
import { isListOf, isPositiveInteger, isText, isTextOrNull } from '#common/json/checks.ts'
import type { ReviewItemRow } from '#backend/storage/tables/review-items.ts'
import { ReviewItemInvalidError } from './errors.ts'
import { deliveryColumns } from './item-rows.ts'

/**
 * Counted in UTF-16 units, as `length` does, so many emoji count as two.
 */
export const maxBodyLength = 20_000
/** The most lines of a quote or an excerpt. They are enough to find the place again after it has moved. */
export const maxKeptLines = 200

const isFilled = (value: unknown) => isText(value) && value !== ''
const isAbsent = (value: unknown) => value === undefined || value === null
/**
 * Each line must begin with a diff mark: `+let a` and ` let a` pass, `let a` and an empty line
 * don't.
 */
const isExcerptLine = (line: unknown) => isText(line) && /^[-+ ]/.test(line)
/** Whether a value is the id of a commit or a name for it. Nothing that git would read as an option passes. */
const isRevision = (value: unknown) => isText(value) && /^[\w.@][\w./@^~{}-]{0,255}$/.test(value)
/**
 * The version is required: `{ noteId: 'n' }` alone fails.
 */
const isNote = (value: unknown) => isRecord(value) && isFilled(value.noteId) && isPositiveInteger(value.version)
const isScope = (value: unknown) => value === 'working' || (isRecord(value) && isFilled(value.commit))

/** The checks of a new comment, in their order. The first one that fails names the problem. */
const rules: [reason: string, isMet: (item: JsonRecord) => boolean][] = [
  ['missing id, task, home or path', (item) => [item.id, item.taskId, item.homeKey, item.path].every(isFilled)],
  ['malformed worktree or body', ({ worktreeId, body }) => isText(worktreeId) && isText(body)],
  ['malformed root', ({ root }) => isTextOrNull(root)],
  ['malformed origin session', ({ originSessionId }) => isTextOrNull(originSessionId)],
  ['malformed session to attach to', ({ attachTo }) => attachTo === undefined || isFilled(attachTo)],
  [
    'unknown kind or side',
    ({ kind, side }) => (kind === 'comment' || kind === 'context') && (side === 'additions' || side === 'deletions'),
  ],
  ['malformed line range', ({ startLine, endLine }) => isPositiveInteger(startLine) && isPositiveInteger(endLine)],
  ['malformed quote', ({ quoted }) => isListOf(quoted, isText)],
  ['malformed excerpt', ({ excerpt }) => isAbsent(excerpt) || isListOf(excerpt, isExcerptLine)],
  ['malformed text', ({ text }) => text === undefined || isText(text)],
  ['malformed base revision', ({ baseRevision }) => isAbsent(baseRevision) || isRevision(baseRevision)],
  ['malformed scope', ({ note, scope }) => (note === undefined || isNote(note)) && isScope(scope)],
  ['body too long', ({ body }) => (body as string).length <= maxBodyLength],
  ['inverted line range', ({ startLine, endLine }) => (startLine as number) <= (endLine as number)],
  ['context needs a session to attach to', ({ kind, attachTo }) => kind !== 'context' || attachTo !== undefined],
]

/**
 * Input that isn't an object is treated as an empty one, so it fails the first rule and gives the
 * same kind of error as a missing id.
 */
export function readNewReviewItem(input: unknown): NewReviewItem {
  const item = isRecord(input) ? input : {}
  // `find` stops at the first rule that isn't met. The later rules depend on that: they cast the
  // body and line numbers, whose types earlier rules have checked.
  const broken = rules.find(([, isMet]) => !isMet(item))
  if (broken) throw new ReviewItemInvalidError(broken[0])
  // This is the same object that came in, so unknown keys are still on it. `newItemRow` picks its
  // columns by name and leaves them behind.
  return item as unknown as NewReviewItem
}

/**
 * `text` gets no column here, though the rules accept it. Both times are set to `now`.
 */
export function newItemRow(item: NewReviewItem, now: number): ReviewItemRow {
  const { note, scope, attachTo } = item
  // Columns for a comment on a file. With 201 excerpt lines, the first 200 are kept.
  const file = {
    worktree_id: item.worktreeId,
    root: item.root,
    path: item.path,
    side: item.side,
    excerpt: item.excerpt ? JSON.stringify(item.excerpt.slice(0, maxKeptLines)) : null,
    base_revision: item.baseRevision ?? null,
    scope_commit: scope === 'working' ? null : scope.commit,
    note_id: null,
    note_version: null,
  }
  // The note's columns replace the file's as a whole, so a root or side sent along with a note has
  // no effect.
  return {
    id: item.id,
    task_id: item.taskId,
    kind: item.kind,
    home_key: item.homeKey,
    ...(note ? noteColumns(note) : file),
    start_line: item.startLine,
    end_line: item.endLine,
    quoted: JSON.stringify(item.quoted.slice(0, maxKeptLines)),
    body: item.body,
    origin_session_id: item.originSessionId,
    ...deliveryColumns(attachTo ? { state: 'attached', sessionId: attachTo } : { state: 'unsent' }),
    resolved_at: null,
    resolved_by_session_id: null,
    replies_seen_at: null,
    created_at: now,
    updated_at: now,
  }
}

/**
 * The path for a note `n1` is `note:n1`. A null root marks that there is no file to look for, and
 * the side is fixed as `additions`.
 */
const noteColumns = ({ noteId, version }: NonNullable<ReviewItem['note']>) => ({
  worktree_id: '',
  root: null,
  path: `note:${noteId}`,
  side: 'additions',
  excerpt: null,
  base_revision: null,
  scope_commit: null,
  note_id: noteId,
  note_version: version,
})
