import { useRef } from 'react'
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

interface NextPromptComposerProps
  extends NextPromptProps, Pick<PromptComposerProps, 'access' | 'dictationTarget' | 'suggestions'> {
  taskId: string | undefined
  active: boolean
}

/** Where a person writes on while an agent starts. Their words stand in the session's own composer once that is there. */
export function NextPromptComposer({ taskId, sessionId, first, active, ...composer }: NextPromptComposerProps) {
  const t = useTranslation()
  const draft = sessionDrafts.draftOf(sessionId)
  const handle = useRef<PromptComposerHandle>(null)
  useComposerFocus(handle, active)
  const sent = useDraft(first, (content) => (isBlankDraft(content) ? null : content))
  return (
    <>
      {sent && <LoneWaitingPrompt prompt={sent} state="sending" />}
      <PromptComposer
        {...composer}
        ref={handle}
        draft={draft}
        working
        placeholder={t('composer.placeholderQueue')}
        addPastedText={usePastedTaskLinks(taskId, draft)}
        onSend={waitForAgent}
      >
        <SendControl disabled label={t('composer.send.now')} shortcut={useSendShortcut()} onSend={waitForAgent} />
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
