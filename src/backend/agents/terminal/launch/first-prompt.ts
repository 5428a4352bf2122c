import { randomUUID } from 'node:crypto'
import type { TerminalPromptRoute } from '#backend/agents/adapters/members/terminal.ts'
import type { OutgoingPrompt } from '#backend/agents/sessions/manager/prompts/outgoing-prompt.ts'
import { terminalInitialPromptRoute } from '#backend/agents/sessions/submissions/initial-prompt-route.ts'
import { attachmentWords } from '../input/attachments.ts'
import { noteSubmittedPrompt } from '../input/input-line.ts'
import { isCommandPrompt, withContext } from '../input/prompt-context.ts'
import { joinPrompts, readRetainedPrompt, storeRetainedPrompt } from '../input/retained-prompt.ts'
import { dropRetainedPrompt, isUnsentPrompt, retainPrompt } from '../input/staged-prompt.ts'
import { stageFirstPrompt } from '../input/typed-send.ts'
import { stripControlCharacters } from '../input/typed-text.ts'
import type { TerminalServices, TerminalSession } from '../terminal-session.ts'

/** The prompt with which a program is started. */
export interface FirstPrompt {
  /** The arguments that name the file with the prompt; none when it has to be typed. */
  writeFile(version: string | null): Promise<string[]>
  /** Called once the program runs. */
  handOver(): void
}

/**
 * Stores what a program is to get first of all, before anybody knows when it can start, so that neither a failure of
 * the launch nor a stop loses it. It joins the prompt that waits there already; if that one waits for the person, both
 * do.
 */
export function keepForStart({ folders }: TerminalServices, sessionId: string, outgoing: OutgoingPrompt): void {
  const { text: prompt, attachments, origin, promptId = randomUUID(), reviewItems: ids = [] } = outgoing
  const earlier = readRetainedPrompt(folders, sessionId)
  // The same prompt is sent again after a launch that was cut off.
  if (earlier && isUnsentPrompt(earlier, promptId)) {
    return storeRetainedPrompt(folders, sessionId, { ...earlier, awaitsStart: true })
  }
  if (earlier?.reviewItems.some((each) => each.promptId === promptId)) return
  const joined = joinPrompts([
    earlier,
    {
      deliveryId: randomUUID(),
      payload: { prompt, attachments },
      state: { status: 'waiting_for_user', reason: 'readiness_unverified' },
      pasteOnly: false,
      senders: origin ? [{ offset: 0, origin }] : [],
      reviewItems: [{ promptId, ids }],
    },
  ])!
  const awaitsStart = !earlier || earlier.pasteOnly || earlier.awaitsStart
  storeRetainedPrompt(folders, sessionId, { ...joined, awaitsStart })
}

/**
 * Takes the prompt that was kept for the program's start. Undefined when there is none, or when the person took it back
 * meanwhile.
 */
export function takeFirstPrompt(session: TerminalSession, outgoing?: OutgoingPrompt): FirstPrompt | undefined {
  const { id: sessionId, adapter, run, services } = session
  const { inboxOnly = false, limitContinue = false } = outgoing ?? {}
  if (outgoing && limitContinue) {
    const origin = outgoing.origin ?? ({ kind: 'orvane', reason: 'limit_continue' } as const)
    keepForStart(services, sessionId, { ...outgoing, origin })
    session.retainedPrompt = readRetainedPrompt(services.folders, sessionId)
  }
  const waiting = session.retainedPrompt
  if (outgoing && !inboxOnly) session.firstTurn = 'held'
  // From here on, nobody can tell for sure that the program has none of it.
  const kept = waiting?.awaitsStart ? retainPrompt(session, { ...waiting, awaitsStart: undefined }) : undefined
  if (!kept && (!inboxOnly || (waiting && !waiting.pasteOnly))) return undefined
  for (const { promptId } of kept?.reviewItems ?? []) session.sentPromptIds.add(promptId)
  const origin = kept ? kept.senders.find(({ offset }) => offset === 0)?.origin : outgoing?.origin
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
      if (takesPastedFiles || !goesByFile || !terminalPromptFileArgs) return []

      const composed = withContext(session, { text: prompt, origin })
      const whole = [composed.text, ...(await attachmentWords(session, files))].join(' ')
      const content = stripControlCharacters(whole).trim()
      if (content === '') return []
      carried = composed
      return terminalPromptFileArgs(services.folders.write(sessionId, 'prompt.md', content))
    },
    handOver() {
      if (!carried) {
        if (kept) stageFirstPrompt(session, kept)
        return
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
