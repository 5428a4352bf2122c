/*
 * Connects the read-aloud engine to the views of a session: controls for buttons and the terminal,
 * a shortcut for the last reply, and the marking of spoken words in a transcript. Requests go
 * through `readAloudFromTerminal`, which gets the backend's agent client, the engine's `read` and
 * a toast for each way of failing. Marking goes to the engine directly and lasts as long as the
 * transcript is mounted.
 */
import { useEffect, useMemo, useRef, type RefObject } from 'react'
import { useCommandBus } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ListEntry } from '#ui/session/transcript/rows/entries/list-entries.ts'
import { useScrollControls } from '#ui/session/transcript/rows/scroll-controls.ts'
import { useReadAloudEngine } from './use-read-aloud-engine.ts'
import { cancelReadRequest, readAloudFromTerminal } from './read-from-terminal.ts'

const retryMs = 700

export interface ReadAloudControls {
  readLast: () => void
  /** Reads from the terminal lines at which the person points. */
  readFrom: (lines: readonly string[]) => void
  stop: () => void
}

/** Null when this browser can't speak. */
export function useReadAloudControls(sessionId: string): ReadAloudControls | null {
  const engine = useReadAloudEngine()
  const t = useTranslation()
  const { agent } = useBackendClient()
  return useMemo(() => {
    if (!engine) return null
    const id = `read-aloud:${sessionId}`
    // Called without lines, this asks for the last reply.
    const readFrom = (lines?: readonly string[]) =>
      void readAloudFromTerminal(
        {
          agent,
          read: (request) => engine.read(request),
          wait: retryMs,
          onNoReply: () => toast.info({ id, title: t('chat.readAloud.noReply') }),
          onNoMatch: () => toast.info({ id, title: t('chat.readAloud.noMatch') }),
          onFailed: () => toast.error({ id, title: t('chat.readAloud.failed') }),
        },
        sessionId,
        lines,
      )
    return {
      // The wrapper drops any argument, so that a click event can't arrive as `lines`.
      readLast: () => readFrom(),
      readFrom,
      // Both steps are needed: `engine.stop` ends only a reading under way, while a request that
      // is still waiting has none yet.
      stop() {
        cancelReadRequest(sessionId)
        engine.stop()
      },
    }
  }, [engine, agent, sessionId, t])
}

/** Adds the shortcut that reads the last reply of the session in which the person works. */
export function useReadLastReplyCommand(sessionId: string, active: boolean): void {
  const controls = useReadAloudControls(sessionId)
  // The command is disabled without controls, and the optional call covers the same null for the
  // type checker.
  useZoneCommand(useCommandBus(), 'read-last-reply', () => controls?.readLast(), {
    enabled: active && controls !== null,
  })
}

/** Marks the spoken words in this transcript. */
export function useReadAloudFollow(
  sessionId: string,
  root: RefObject<HTMLElement | null>,
  entries: readonly ListEntry[],
): void {
  const engine = useReadAloudEngine()
  const controls = useScrollControls()
  // Lets `findIndex` see the current entries without making them a dependency below; otherwise
  // each new entry would end the following and begin it again.
  const latest = useRef(entries)
  // Has no dependency list, so it runs after every render. It stands before the other effect, so
  // the ref is up to date when that one runs.
  useEffect(() => {
    latest.current = entries
  })
  useEffect(() => {
    if (!engine || !root.current) return
    const findIndex = (messageId: string) => latest.current.findIndex(({ id }) => id === messageId)
    // The returned function is the effect's cleanup, so following ends on unmount or when a
    // dependency changes.
    return engine.follow({ sessionId, root: root.current, controls, findIndex })
  }, [engine, sessionId, root, controls])
}
