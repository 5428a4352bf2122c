import { randomUUID } from 'node:crypto'
import type { TerminalPromptRoute } from '#backend/agents/adapters/members/terminal.ts'
import type { OutgoingPrompt } from '#backend/agents/sessions/manager/prompts/outgoing-prompt.ts'
import { terminalInitialPromptRoute } from '#backend/agents/sessions/submissions/initial-prompt-route.ts'
import { attachmentWords } from '../input/attachments.ts'
import { noteSubmittedPrompt } from '../input/input-line.ts'
import { isCommandPrompt, withContext } from '../input/prompt-context.ts'
import { readRetainedPrompt, storeRetainedPrompt } from '../input/retained-prompt.ts'
import { dropRetainedPrompt, isUnsentPrompt, retainPrompt } from '../input/staged-prompt.ts'
import { draftOf, stageUntilReady } from '../input/typed-send.ts'
import { stripControlCharacters } from '../input/typed-text.ts'
import type { TerminalServices, TerminalSession } from '../terminal-session.ts'

/** The prompt with which a program is started. */
export interface FirstPrompt {
  /** The arguments that name the file with the prompt; none when it has to be typed. */
  writeFile(version: string | null): Promise<string[]>
  /** The program runs. */
  handOver(): void
}

/** For a start that was given up before there was anything to start: the session has the prompt when it is started again. */
export function keepUnstartedPrompt({ folders }: TerminalServices, sessionId: string, prompt?: OutgoingPrompt): void {
  if (!prompt?.promptId || prompt.inboxOnly || prompt.limitContinue || readRetainedPrompt(folders, sessionId)) return
  const { text, attachments, origin, promptId, reviewItems: ids = [] } = prompt
  storeRetainedPrompt(folders, sessionId, {
    deliveryId: randomUUID(),
    payload: { prompt: text, attachments },
    state: { status: 'waiting_for_user', reason: 'readiness_unverified' },
    pasteOnly: false,
    senders: origin ? [{ offset: 0, origin }] : [],
    reviewItems: [{ promptId, ids }],
  })
}

/** Stores the prompt before anything is started, so that no failure of the launch can lose it. */
export function keepFirstPrompt(session: TerminalSession, outgoing: OutgoingPrompt): FirstPrompt {
  const { id: sessionId, adapter, run, services } = session
  const { text, attachments = [], reviewItems, inboxOnly, limitContinue, promptId = randomUUID() } = outgoing
  const origin =
    outgoing.origin ?? (limitContinue ? ({ kind: 'orvane', reason: 'limit_continue' } as const) : undefined)
  const marks = { attachments, origin, promptId, reviewItems }
  // It is sent again after a launch that was cut off.
  if (isUnsentPrompt(session.retainedPrompt, promptId)) session.retainedPrompt = undefined
  const earlier = session.retainedPrompt
  // An earlier prompt that still waits is not pushed aside: both wait for the person then.
  const joins = earlier && !earlier.pasteOnly
  if (joins && !inboxOnly) {
    const prompt = `${earlier.payload.prompt}\n\n${text}`
    const senders = [...earlier.senders, ...(origin ? [{ offset: prompt.length - text.length, origin }] : [])]
    const payload = { prompt, attachments: [...(earlier.payload.attachments ?? []), ...attachments] }
    const carriedItems = [...earlier.reviewItems, { promptId, ids: reviewItems ?? [] }]
    retainPrompt(session, { ...earlier, payload, senders, reviewItems: carriedItems, typesItself: false })
  }
  const kept = inboxOnly || joins ? undefined : retainPrompt(session, draftOf(session, text, marks))
  if (!inboxOnly) session.firstTurn = 'held'
  session.sentPromptIds.add(promptId)
  const { prompt = '', attachments: files = [] } = kept?.payload ?? {}
  let carried: { written(): void } | undefined

  return {
    async writeFile(version) {
      const { terminalInitialPrompt, terminalPromptFileArgs } = adapter
      const routeAmong = (open: readonly TerminalPromptRoute[]) =>
        terminalInitialPrompt &&
        terminalInitialPromptRoute({ terminalInitialPrompt }, (route) => open.includes(route), version)
      run.unqualifiedReason = routeAmong(['typed'])?.unqualifiedReason
      // What attaches a file when it is pasted would only name it there.
      const takesPastedFiles = files.length > 0 && adapter.terminalAttachmentPaste?.(files) !== undefined
      const goesByFile = !terminalInitialPrompt || routeAmong(['file', 'typed'])?.route === 'file'
      if (joins || takesPastedFiles || !goesByFile || !terminalPromptFileArgs) return []

      const composed = withContext(session, { text: prompt, origin })
      const whole = [composed.text, ...(await attachmentWords(session, files))].join(' ')
      const content = stripControlCharacters(whole).trim()
      if (content === '') return []
      carried = composed
      return terminalPromptFileArgs(services.folders.write(sessionId, 'prompt.md', content))
    },
    handOver() {
      if (!carried) {
        if (!kept) return
        session.retainedPrompt = undefined
        return stageUntilReady(session, prompt, { ...marks, attachments: files })
      }
      carried.written()
      session.firstTurn = 'delivered'
      run.unqualifiedReason = undefined
      // The program may still ask for trust or a sign-in, and end there: the prompt is kept until its turn begins.
      if (kept && !session.statusFromOutput && !isCommandPrompt(prompt)) {
        retainPrompt(session, { ...kept, written: true, submitted: true })
      } else dropRetainedPrompt(session)
      run.sentPrompt = { text: prompt, origin, inboxOnly }
      noteSubmittedPrompt(session)
    },
  }
}
