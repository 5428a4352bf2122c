import { useEffect, useEffectEvent, useMemo } from 'react'
import { isRecord } from '#common/json/read.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure, pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { sessionDrafts, type PromptDraft } from './session-drafts.ts'

/** A text of one editor, as the back end keeps it for all windows and devices. */
export interface DraftPlace {
  scope: 'session'
  id: string
  field: 'prompt'
}

export interface DraftSync {
  /** Writes the text in a moment, with what is typed until then. */
  persist(text: string, onWritten?: () => void): void
  /** Writes it now. */
  flush(text: string): Promise<void>
  /** What was to be written in a moment is no longer wanted. */
  cancel(): void
}

/** A pause in the typing. This browser has the text long before. */
const pauseMs = 400

export function createDraftSync({ app }: Pick<BackendClient, 'app'>, { scope, id, field }: DraftPlace): DraftSync {
  let sent: Promise<unknown> = Promise.resolve()
  let timer: ReturnType<typeof setTimeout> | undefined

  /** One after the other, or an older text could arrive last. */
  const send = (text: string): Promise<void> => {
    clearTimeout(timer)
    const sending = sent.then(() => app.setEditorDraft(scope, id, field, text))
    sent = sending.catch(() => {})
    return sending
  }
  return {
    persist(text, onWritten) {
      clearTimeout(timer)
      timer = setTimeout(() => logFailure('sending a draft', send(text).then(onWritten)), pauseMs)
    },
    flush: send,
    cancel: () => clearTimeout(timer),
  }
}

/** Calls `onStored` with what the back end has, when neither this page nor its browser has anything newer. */
export function useDraftSync(
  { scope, id, field }: DraftPlace,
  { loaded, revision, onStored }: { loaded: Promise<void>; revision: () => number; onStored: (text: string) => void },
): DraftSync {
  const client = useBackendClient()
  const sync = useMemo(() => createDraftSync(client, { scope, id, field }), [client, scope, id, field])

  const revisionNow = useEffectEvent(() => revision())
  const receive = useEffectEvent((text: unknown) => onStored(typeof text === 'string' ? text : ''))
  useEffect(() => {
    let isCurrent = true
    let reads = 0
    const read = async () => {
      const turn = ++reads
      const asked = revisionNow()
      try {
        const [text] = await Promise.all([client.app.getEditorDraft(scope, id, field), loaded])
        // What was written or received meanwhile is newer, also when the back end has it by now.
        if (isCurrent && turn === reads && asked >= 0 && revisionNow() === asked) receive(text)
      } catch (err) {
        pageLog('drafts', 'reading a draft failed', { id, err }, 'warn')
      }
    }
    void read()
    const disposers = [
      client.events?.onEditorDraftChanged?.((payload) => {
        if (isRecord(payload) && payload.scopeId === id) void read()
      }),
      // Another device may have written meanwhile, and would lose that to what is added here.
      client.events?.onReconnect?.(() => void read()),
    ]
    return () => {
      isCurrent = false
      disposers.forEach((dispose) => dispose?.())
    }
  }, [client, scope, id, field, loaded])
  return sync
}

export interface DraftPersistence {
  persistDraft: (text: string) => void
  /** Resolves once the back end has the text. */
  flushDraft: (text: string) => Promise<void>
}

/** Keeps a session's draft and its copy at the back end equal, as long as a composer shows it. */
export function useSessionDraftPersistence(
  sessionId: string,
  draft: PromptDraft = sessionDrafts.draftOf(sessionId),
): DraftPersistence {
  const { events } = useBackendClient()
  const sync = useDraftSync(
    { scope: 'session', id: sessionId, field: 'prompt' },
    { loaded: draft.loaded, revision: () => draft.revision(), onStored: (text) => draft.receiveText(text) },
  )
  const persistence = useMemo<DraftPersistence>(() => {
    const begin = () => (draft.revision() < 0 ? draft.beginPendingWrite() : draft.revision())
    return {
      persistDraft(text) {
        const revision = begin()
        sync.persist(text, revision < 0 ? () => draft.markWritten(revision) : undefined)
      },
      async flushDraft(text) {
        const revision = begin()
        await sync.flush(text)
        if (revision < 0) draft.markWritten(revision)
      },
    }
  }, [draft, sync])

  useEffect(() => {
    const persistChanges = () => {
      if (draft.revision() < 0) persistence.persistDraft(draft.storedText())
    }
    void draft.loaded.then(persistChanges)
    const disposers = [
      draft.subscribe((change) => {
        if (change === 'here') persistChanges()
        // Another window's text is newer than what was still to be sent from here.
        else if (draft.revision() >= 0) sync.cancel()
      }),
      events?.onReconnect?.(persistChanges),
    ]
    return () => {
      disposers.forEach((dispose) => dispose?.())
      if (draft.revision() < 0) logFailure('sending a draft', persistence.flushDraft(draft.storedText()))
    }
  }, [draft, persistence, sync, events])
  return persistence
}
