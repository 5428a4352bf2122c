import { useRef, useState } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isBlankDraft } from '#ui/session/composer/attachments/composer-attachment.ts'
import { usePastedTaskLinks } from '#ui/session/composer/attachments/pasted-task-links.ts'
import { moveDraft } from '#ui/session/composer/drafts/move-draft.ts'
import { sessionDrafts, type PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { useDraft } from '#ui/session/composer/drafts/use-draft.ts'
import {
  PromptComposer,
  type PromptComposerHandle,
  type PromptComposerProps,
} from '#ui/session/composer/prompt-composer.tsx'
import { useSendShortcut } from '#ui/session/composer/send-menu/composer-actions.ts'
import { SendControl } from '#ui/session/composer/send-menu/send-control.tsx'
import { useComposerFocus } from '#ui/session/composer/use-composer-focus.ts'
import { LoneWaitingPrompt } from '#ui/session/composer/waiting-prompts.tsx'

interface NextPromptProps {
  /** The session that a draft becomes. */
  sessionId: string
  /** What that one begins with. */
  first: PromptDraft
}

/** Whether a person writes on. They still do when the start fails, or their next words would end up in the first prompt. */
export function useWritesOn({ sessionId, first }: NextPromptProps, isStarting: boolean) {
  const [stays, setStays] = useState(false)
  const [wasStarting, setWasStarting] = useState(isStarting)
  const isFirstBlank = useDraft(first, isBlankDraft)
  if (isStarting !== wasStarting) {
    setWasStarting(isStarting)
    setStays(!isStarting && sessionId !== '' && !isBlankDraft(sessionDrafts.draftOf(sessionId).read()))
  } else if (stays && isFirstBlank) {
    // Emptied on another device, it leaves nothing to try again.
    setStays(false)
  }
  return { writesOn: sessionId !== '' && (isStarting || stays), editFirst: () => setStays(false) }
}

interface NextPromptComposerProps
  extends NextPromptProps, Pick<PromptComposerProps, 'access' | 'dictationTarget' | 'suggestions'> {
  taskId: string | undefined
  active: boolean
  /** The first prompt is on its way. Otherwise its start has failed. */
  isStarting: boolean
  onRetry: () => void
  onEditFirst: () => void
}

/** Where a person writes on while an agent starts. Their words stand in the session's own composer once that is there. */
export function NextPromptComposer(props: NextPromptComposerProps) {
  const { taskId, sessionId, first, active, isStarting, onRetry, onEditFirst, ...composer } = props
  const t = useTranslation()
  const draft = sessionDrafts.draftOf(sessionId)
  const handle = useRef<PromptComposerHandle>(null)
  useComposerFocus(handle, active)
  const sent = useDraft(first, (content) => (isBlankDraft(content) ? null : content))
  const onSend = isStarting ? waitForAgent : onRetry
  return (
    <>
      {sent && (
        <LoneWaitingPrompt prompt={sent} state={isStarting ? 'sending' : 'rejected'}>
          {!isStarting && (
            <Button variant="ghost" size="xs" onClick={onEditFirst}>
              {t('composer.waiting.takeBack')}
            </Button>
          )}
        </LoneWaitingPrompt>
      )}
      <PromptComposer
        {...composer}
        ref={handle}
        draft={draft}
        working={isStarting}
        placeholder={t('composer.placeholderQueue')}
        addPastedText={usePastedTaskLinks(taskId, draft)}
        onSend={onSend}
      >
        <SendControl
          disabled={isStarting}
          label={t(isStarting ? 'composer.send.now' : 'agent.error.tryAgain')}
          shortcut={useSendShortcut()}
          onSend={() => handle.current?.send()}
        />
      </PromptComposer>
    </>
  )
}

const waitForAgent = () => {}

/** What was written on while an agent started that could not. It goes along with the next attempt, unless it is taken back. */
export function SetAsideNextPrompt({ sessionId, first }: NextPromptProps) {
  const t = useTranslation()
  const draft = sessionDrafts.draftOf(sessionId)
  const written = useDraft(draft, (content) => (isBlankDraft(content) ? null : content))
  if (!written) return null
  const takeBack = () => logFailure('taking back the next prompt', moveDraft(draft, first, 'behind'))
  return (
    <LoneWaitingPrompt prompt={written} state="set-aside">
      <Button variant="ghost" size="xs" onClick={takeBack}>
        {t('composer.waiting.takeBack')}
      </Button>
    </LoneWaitingPrompt>
  )
}
