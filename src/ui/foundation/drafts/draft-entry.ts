import { hashKey } from '@tanstack/react-query'
import type { TaskDraft } from '#common/records/task-draft.ts'
import { emptyDraft, fromStored, type ComposerDraft } from './composer-draft.ts'
import type { DraftRef } from './local-drafts.ts'

/** How one draft of this page stands with the back end. */
export interface TaskDraftEntry {
  readonly ref: DraftRef
  /** What the back end holds is known, be it nothing. */
  known: boolean
  /** Null: the back end holds none. */
  rev: number | null
  /** What the back end holds at `rev`. The local changes are changes of this. */
  serverContent: string | undefined
  /** What was sent and not answered: the back end may hold it instead. */
  sentContent: string | undefined
  /** The back end lacks local changes. While this is set, nothing that it sends replaces the local draft. */
  pendingUpload: boolean
  wanted: 'put' | 'delete' | null
  inFlight: boolean
  /** The timer of a retry, or of a pause in the typing. */
  retry: ReturnType<typeof setTimeout> | null
  /** No further attempt until the draft changes, or the connection comes back. */
  stalled: boolean
  failures: number
  conflicts: number
  /** Counts local changes. */
  version: number
  acked: number
  /** A list came that could not be applied to it, so another is needed once its own work is done. */
  missedList: boolean
}

export const createEntry = (ref: DraftRef): TaskDraftEntry => ({
  ref,
  known: false,
  rev: null,
  serverContent: undefined,
  sentContent: undefined,
  pendingUpload: false,
  wanted: null,
  inFlight: false,
  retry: null,
  stalled: false,
  failures: 0,
  conflicts: 0,
  version: 0,
  acked: 0,
  missedList: false,
})

export const hasLocalWork = ({ inFlight, wanted, retry }: TaskDraftEntry): boolean =>
  inFlight || wanted !== null || retry !== null

/** Equal contents give the same text, in whatever order their fields stand. */
export const serialise = ({ text, metadata, attachments }: TaskDraft): string =>
  hashKey([{ text, metadata, attachments }]).slice(1, -1)

export const baseOf = ({ serverContent }: TaskDraftEntry): ComposerDraft =>
  serverContent === undefined ? emptyDraft : fromStored(JSON.parse(serverContent) as TaskDraft)
