/*
 * Lists the prompts of a session that are still on their way, from three sources: the queue in the
 * session's stream, the page's own store of sent prompts, and the draft when no composer would
 * show it. Each source is reduced to the rows worth showing, and the buttons hand the prompt back
 * to `sending`. Held prompts are taken back together by one button in the first row; the other
 * rows act on their own prompt. `LoneWaitingPrompt` draws the same kind of row without a session.
 */
import { X } from 'lucide-react'
import { useEffect, useState, useSyncExternalStore, type ReactNode, type RefObject } from 'react'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { QueuedPrompt } from '#ui/session/transcript/stream/stream-state.ts'
import { useSessionStream } from '#ui/session/transcript/stream/use-session-transcript.ts'
import { isBlankDraft } from './attachments/composer-attachment.ts'
import styles from './composer.module.css'
import { DiscardPromptDialog } from './discard-prompt-dialog.tsx'
import { useDraft } from './drafts/use-draft.ts'
import type { PromptComposerHandle } from './prompt-composer.tsx'
import { listWaiting } from './sending/send-rules.ts'
import { sentPrompts, type SentPrompt } from './sending/sent-prompts.ts'
import type { ChatSending } from './sending/use-chat-sending.ts'

interface WaitingPromptsProps {
  sessionId: string
  sending: Pick<
    ChatSending,
    'draft' | 'restorePrompt' | 'discardPrompt' | 'takeBackQueuedPrompt' | 'restoreHeldPromptsToDraft' | 'isRestoring'
  >
  /** The id of a queued prompt that the transcript shows already. */
  shownPromptId?: string | undefined
  /** The composer below. Without one, a prompt that is taken back would be out of sight, so it is shown here. */
  composer?: RefObject<Pick<PromptComposerHandle, 'focus'> | null>
}

/** Lists the prompts that the agent doesn't have yet: queued, being sent, or not sent at all. */
export function WaitingPrompts({ sessionId, sending, shownPromptId, composer }: WaitingPromptsProps) {
  const t = useTranslation()
  // The sent prompt that the discard dialog asks about. Null means that no dialog is open.
  const [discardedId, setDiscardedId] = useState<string | null>(null)
  const { data: queued = [] } = useSessionStream(sessionId, (stream) => stream.queuedPrompts)
  // The filter runs on the snapshot, not inside it: a snapshot function that built a new array on
  // every call would make React render without end. Accepted prompts and those already restored to
  // the draft are left out.
  const sent = useSyncExternalStore(sentPrompts.subscribe, sentPrompts.list).filter(
    (prompt) => prompt.sessionId === sessionId && !prompt.isRestored && prompt.state !== 'accepted',
  )
  // Without this, a prompt that the transcript already draws would appear twice.
  const waiting = listWaiting(queued).filter(({ promptId }) => promptId !== shownPromptId)
  // Gives null while there is a composer, because the draft can be seen there. A blank draft gives
  // null too, so it makes no row.
  const draft = useDraft(sending.draft, (now) => (!composer && !isBlankDraft(now) ? now : null))
  /** Takes a prompt back and focuses the composer, because the pressed button disappears with the prompt. */
  const takeBack = async (taking: Promise<void> | void) => {
    // The focus moves only once the prompt has been taken back. Some of the actions return
    // nothing, and awaiting that is harmless.
    await taking
    composer?.current?.focus()
  }
  // Has to stay below the hooks, which must run in the same order on each render.
  if (waiting.length === 0 && sent.length === 0 && !draft) return null
  return (
    <ul aria-label={t('composer.waiting.label')} className={styles.waiting}>
      {waiting.map((prompt, place) => (
        <WaitingPrompt
          key={prompt.promptId}
          prompt={prompt}
          state={queueStateOf(prompt)}
          isFailed={Boolean(prompt.held)}
          reason={place === 0 ? prompt.held?.message : undefined}
        >
          {prompt.held && place === 0 && (
            <Button
              variant="ghost"
              size="xs"
              loading={sending.isRestoring}
              onClick={() => void takeBack(sending.restoreHeldPromptsToDraft())}
            >
              {t('composer.waiting.takeBack')}
            </Button>
          )}
          {!prompt.held && !prompt.turnRetry && (
            <Button variant="ghost" size="xs" onClick={() => void takeBack(sending.takeBackQueuedPrompt(prompt))}>
              {t('composer.waiting.takeBack')}
            </Button>
          )}
        </WaitingPrompt>
      ))}
      {sent.map((prompt) =>
        prompt.state === 'sending' ? (
          <SendingPrompt key={prompt.promptId} prompt={prompt} />
        ) : (
          <WaitingPrompt
            key={prompt.promptId}
            prompt={prompt}
            state={sentStates[prompt.isMissing ? 'rejected' : prompt.state]}
            isFailed
          >
            <Button variant="ghost" size="xs" onClick={() => void takeBack(sending.restorePrompt(prompt.promptId))}>
              {t('composer.waiting.restore')}
            </Button>
            <IconButton size="xs" label={t('composer.waiting.discard')} onClick={() => setDiscardedId(prompt.promptId)}>
              <X aria-hidden />
            </IconButton>
          </WaitingPrompt>
        ),
      )}
      {draft && <WaitingPrompt prompt={draft} state={sentStates['set-aside']} />}
      {discardedId !== null && (
        <DiscardPromptDialog
          onConfirm={() => sending.discardPrompt(discardedId)}
          onClose={() => setDiscardedId(null)}
        />
      )}
    </ul>
  )
}

/**
 * `accepted` has a text only because the type asks for one for each state; the list above filters
 * such prompts out. A new state without a text fails to compile.
 */
const sentStates = {
  sending: 'composer.waiting.sending',
  accepted: 'composer.waiting.sending',
  unconfirmed: 'composer.waiting.unconfirmed',
  rejected: 'composer.waiting.rejected',
  'set-aside': 'composer.waiting.setAside',
} as const satisfies Record<SentPrompt['state'], PlainMessageKey>

/**
 * Being held counts first: a held prompt that also waits for the end of the turn is shown as held.
 */
function queueStateOf({ held, waitsForTurnEnd }: QueuedPrompt): PlainMessageKey {
  if (held) return 'composer.waiting.held'
  return waitsForTurnEnd ? 'composer.waiting.afterTurn' : 'composer.waiting.queued'
}

interface WaitingPromptProps {
  /**
   * Loose enough for a queued prompt, a sent one and a draft alike. Of the attachments only the
   * number is used.
   */
  prompt: { text?: string; attachments?: readonly unknown[] }
  state: PlainMessageKey
  isFailed?: boolean
  /** Why the prompt was not sent. */
  reason?: string | undefined
  children?: ReactNode
}

function WaitingPrompt({ prompt, state, isFailed = false, reason, children }: WaitingPromptProps) {
  // A text of nothing but spaces counts as none. Such a prompt with two attachments is described
  // by the message for a count of 2.
  const { text, attachments = [] } = prompt
  const t = useTranslation()
  return (
    <li className={styles.waitingPrompt}>
      <span className={isFailed ? styles.failedState : styles.state}>{t(state)}</span>
      <span className={styles.waitingText}>
        {text?.trim() || t('composer.waiting.attachmentsOnly', { count: attachments.length })}
      </span>
      {children}
      {reason && <span className={styles.reason}>{reason}</span>}
    </li>
  )
}

interface LoneWaitingPromptProps extends Pick<WaitingPromptProps, 'prompt' | 'children'> {
  /**
   * The caller names a state, not a message, and only `rejected` is drawn as a failure.
   */
  state: 'sending' | 'set-aside' | 'rejected'
}

/** Draws the prompt of a session that doesn't exist yet. */
export function LoneWaitingPrompt({ state, ...prompt }: LoneWaitingPromptProps) {
  const t = useTranslation()
  return (
    <ul aria-label={t('composer.waiting.label')} className={styles.waiting}>
      <WaitingPrompt {...prompt} state={sentStates[state]} isFailed={state === 'rejected'} />
    </ul>
  )
}

/** Shows a prompt that is being sent, but only after a moment: most of them arrive at once. */
function SendingPrompt({ prompt }: { prompt: SentPrompt }) {
  // The time counts from when the row is mounted. A prompt that is accepted after 200 ms leaves
  // the list, which clears the timer, so nothing flashes up. One that is rejected in that time
  // changes to an ordinary row and is shown without delay.
  const [isSlow, setSlow] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setSlow(true), slowMs)
    return () => clearTimeout(timer)
  }, [])
  return isSlow && <WaitingPrompt prompt={prompt} state={sentStates.sending} />
}

/**
 * In milliseconds. It may stand below its use because it is read only when the effect runs, after
 * the module has loaded.
 */
const slowMs = 600
