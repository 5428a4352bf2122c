/*
 * Queues the questions that arrive over the host bridge and shows the first as a confirm dialog.
 * Each incoming value is parsed, acknowledged and, if it is usable, queued; the answer goes back
 * as the index of the chosen button. A question leaves the queue when it is answered or when the
 * host dismisses it.
 */
import { useEffect, useState } from 'react'
import { recordOf, textOf } from '#common/json/read.ts'
import type { HostPromptRequest } from '#contract/desktop-channels/page-prompts.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import styles from './hosts.module.css'
import { withPrompt, withoutPrompt } from './prompt-queue.ts'

/**
 * Returns undefined for a value that can't be shown or answered: it needs a string id, exactly two
 * string buttons and a `cancelId` that points at one of them. Missing texts become empty instead.
 */
function parseRequest(value: unknown): HostPromptRequest | undefined {
  const { id, title, message, detail, buttons, cancelId, destructive } = recordOf(value) ?? {}
  const [first, second, ...more]: unknown[] = Array.isArray(buttons) ? buttons : []
  if (typeof id !== 'string' || (cancelId !== 0 && cancelId !== 1)) return undefined
  if (typeof first !== 'string' || typeof second !== 'string' || more.length > 0) return undefined
  return {
    id,
    title: textOf(title) ?? '',
    message: textOf(message) ?? '',
    detail: textOf(detail) ?? '',
    buttons: [first, second],
    cancelId,
    destructive: destructive === true,
  }
}

/** Asks the questions of the main process, one at a time. */
function HostPromptHost() {
  const [queue, setQueue] = useState<readonly HostPromptRequest[]>([])
  useEffect(() => {
    const prompts = getHostBridge()?.prompt
    const stops = [
      prompts?.onRequest((value) => {
        const request = parseRequest(value)
        const id = textOf(recordOf(value)?.id)
        // Sent for an unusable request as well, with false, as long as its id can be read.
        if (id) logFailure('HostPromptHost.ack', Promise.resolve(prompts.acknowledge?.(id, request !== undefined)))
        if (request) setQueue(withPrompt(request))
      }),
      prompts?.onDismiss?.((id) => setQueue(withoutPrompt(id))),
    ]
    // Without a bridge, or without `onDismiss`, the entries are undefined, hence the optional
    // call.
    return () => stops.forEach((stop) => stop?.())
  }, [])

  const [request] = queue
  if (!request) return null
  const answer = (index: number) => {
    logFailure('HostPromptHost.respond', Promise.resolve(getHostBridge()?.prompt?.respond(request.id, index)))
    // By its id: the host may have withdrawn it just now, and the first is then one that nobody has seen.
    setQueue(withoutPrompt(request.id))
  }
  // The key gives the next question a new dialog instead of reusing the state of the last.
  return <HostPromptDialog key={request.id} request={request} onAnswer={answer} />
}

function HostPromptDialog({ request, onAnswer }: { request: HostPromptRequest; onAnswer: (index: number) => void }) {
  const { title, message, detail, buttons, cancelId, destructive = false } = request
  // The other of the two indexes: with `cancelId` 0, `buttons[1]` confirms and closing the dialog
  // answers 0.
  const confirmId = cancelId === 0 ? 1 : 0
  return (
    <ConfirmDialog
      open
      showsOverCovers
      title={title}
      description={
        <>
          <span className={styles.paragraph}>{message}</span>
          {detail && <span className={styles.paragraph}>{detail}</span>}
        </>
      }
      confirmLabel={buttons[confirmId]}
      cancelLabel={buttons[cancelId]}
      destructive={destructive}
      onConfirm={() => onAnswer(confirmId)}
      onClose={() => onAnswer(cancelId)}
    />
  )
}

export default {
  windows: ['main', 'overlay', 'launcher'],
  gates: 'outside',
  Component: HostPromptHost,
} satisfies HostSlot
