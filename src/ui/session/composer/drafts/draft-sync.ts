import { useEffect, useMemo } from 'react'
import { isRecord } from '#common/json/read.ts'
import { promptDraftOf } from '#common/session/prompt-draft.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure, pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { sessionDrafts, type PromptDraft } from './session-drafts.ts'

/** Writes a session's draft to the back end, which shares it with all windows and devices. */
export interface DraftSync {
  /** Writes the text after a pause in the typing. */
  persist(text: string, onWritten?: () => void): void
  /** Writes the text at once. */
  flush(text: string): Promise<void>
  /** Drops a write that waits for a pause. */
  cancel(): void
}

/** The pause in the typing after which the text goes to the back end. This browser stores it with each key. */
const pauseMs = 400

/** Creates the sync of one draft. Without a `draft`, the text replaces whatever the back end has. */
export function createDraftSync(
  { app }: Pick<BackendClient, 'app'>,
  sessionId: string,
  draft?: PromptDraft,
): DraftSync {
  let sent: Promise<unknown> = Promise.resolve()
  let timer: ReturnType<typeof setTimeout> | undefined

  async function write(text: string): Promise<void> {
    const current = await app.setEditorDraft(...promptDraftOf(sessionId), text, draft?.beginSending(text))
    // A text in the answer means that the write was refused. An older back end answers nothing and has replaced the
    // text.
    const isRefused = typeof current === 'string'
    const both = draft?.rebase(isRefused ? current : text)
    if (isRefused && both !== undefined) await write(both)
  }

  /**
   * Sends the texts one after another, or an older one could arrive last. When its turn comes, text from another window
   * may have been merged into it.
   */
  const send = (text: string): Promise<void> => {
    clearTimeout(timer)
    const sending = sent.then(() => write(draft?.storedText() ?? text))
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

/** Shows the back end's text, unless this page or its browser has a newer one. */
function useDraftSync(sessionId: string, draft: PromptDraft): DraftSync {
  const client = useBackendClient()
  const sync = useMemo(() => createDraftSync(client, sessionId, draft), [client, sessionId, draft])

  useEffect(() => {
    let isCurrent = true
    let reads = 0
    const read = async () => {
      const turn = ++reads
      const asked = draft.revision()
      try {
        const [text] = await Promise.all([client.app.getEditorDraft(...promptDraftOf(sessionId)), draft.loaded])
        // With another revision, the draft was written or received since the read began, and is newer than the answer.
        if (isCurrent && turn === reads && asked >= 0 && draft.revision() === asked) draft.receiveText(text ?? '')
      } catch (err) {
        pageLog('drafts', 'reading a draft failed', { sessionId, err }, 'warn')
      }
    }
    void read()
    const disposers = [
      client.events?.onEditorDraftChanged?.((payload) => {
        if (isRecord(payload) && payload.scopeId === sessionId) void read()
      }),
      // Another device may have written meanwhile, and would lose that to what is added here.
      client.events?.onReconnect?.(() => void read()),
    ]
    return () => {
      isCurrent = false
      disposers.forEach((dispose) => dispose?.())
    }
  }, [client, sessionId, draft])
  return sync
}

export interface DraftPersistence {
  persistDraft: (text: string) => void
  /** Writes the text at once; resolves when the back end has it. */
  flushDraft: (text: string) => Promise<void>
}

/** Keeps a session's draft in sync with the back end while a composer shows it. */
export function useSessionDraftPersistence(
  sessionId: string,
  draft: PromptDraft = sessionDrafts.draftOf(sessionId),
): DraftPersistence {
  const { events } = useBackendClient()
  const sync = useDraftSync(sessionId, draft)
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
      draft.subscribe(() => {
        persistChanges()
        // Another window's text is newer than what was still to be sent from here.
        if (draft.revision() >= 0) sync.cancel()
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
