/*
 * Shows the composer for the first prompt of a chat and turns that prompt into a started session.
 * `send` decides whether the prompt can go out now, and `startChat` then settles the ids, uploads
 * the files, makes the request and takes the sent words out of the draft. The draft, the starting
 * flag and the last start live outside the component, so a start goes on while another chat is
 * shown. The ids are stored before anything is requested, which lets a retry reuse them and a
 * reloaded page find its chat again.
 */
import { useQueryClient } from '@tanstack/react-query'
import { MessagesSquare } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { errorMessage } from '#common/text/error-message.ts'
import { ChipLabel, ChipRemoveButton, SegmentedChip } from '#ui/components/chips/segmented-chip.tsx'
import { leadToInstall } from '#ui/agents/install/lead-to-install.ts'
import { MissingAgent } from '#ui/agents/install/missing-agent.tsx'
import { NoAgentNotice } from '#ui/agents/install/no-agent-notice.tsx'
import { LaunchAgentSettings } from '#ui/agents/settings/launch-agent-settings.tsx'
import { isStartable } from '#ui/agents/startable-agents.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { askOrvaneDraft } from '#ui/foundation/assistant-panel.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { continuationPrompt, type DraftSource } from '#ui/foundation/drafts/composer-draft.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { createId, isBlankDraft } from '#ui/session/composer/attachments/composer-attachment.ts'
import { useFileAccess } from '#ui/session/composer/attachments/file-access.ts'
import { usePastedTaskLinks } from '#ui/session/composer/attachments/pasted-task-links.ts'
import { uploadPromptAttachments } from '#ui/session/composer/attachments/upload-attachments.ts'
import { createAttachmentUploader } from '#ui/session/composer/attachments/uploader.ts'
import { mergeIntoDraft } from '#ui/session/composer/drafts/merge-drafts.ts'
import { moveDraft } from '#ui/session/composer/drafts/move-draft.ts'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import { useDraft } from '#ui/session/composer/drafts/use-draft.ts'
import { PromptComposer, type PromptComposerHandle } from '#ui/session/composer/prompt-composer.tsx'
import { useSessionComposerActions } from '#ui/session/composer/send-menu/composer-actions.ts'
import { SendControl } from '#ui/session/composer/send-menu/send-control.tsx'
import { updateAttachments } from '#ui/session/composer/sending/chat-sender.ts'
import { withoutSent } from '#ui/session/composer/sending/send-rules.ts'
import { useComposerFocus } from '#ui/session/composer/use-composer-focus.ts'
import { parseLaunchOverrides, startOptionsOf } from '#ui/work/agents/launch-choice.ts'
import { useAgentSessionById } from '#ui/session/data/roster.ts'
import { askPanelSurface, startingAgentValueFor } from '#ui/session/workspace/launch/starting-agent.ts'
import { useStartPanelSession } from '#ui/tasks/actions/use-start-panel-session.ts'
import { launchChoiceOverrides, type LaunchChoice } from '#ui/tasks/composer/agent/launch-agent-restore.ts'
import { useComposerAgent, type DraftAgent } from '#ui/tasks/composer/agent/use-composer-agent.ts'
import { NextPromptComposer, SetAsideNextPrompt, useWritesOn } from '#ui/tasks/composer/session-draft/next-prompt.tsx'
import type { SignInAttempt } from '#ui/work/agents/attempt-dialog.ts'
import styles from './assistant.module.css'
import { forgetStart, lastStart } from './last-start.ts'
import { recordReportedLocation, type PanelLocation } from './panel-location.ts'

/** The agent that answered last. */
const lastAgent = createStoredValue('askOrvaneAgent', parseLaunchOverrides)

/** A chat is starting. It goes on doing so while the person looks at another one. */
const isStarting = createPageValue(false)

/**
 * One array for all renders, so the composer gets the same reference each time.
 */
const noSuggestions: readonly never[] = []

/** The chat that a new one goes on from, and the agent that it goes on with. */
export interface ChatContinuation {
  /**
   * Goes along only while its `include` is set. The agent below is taken over either way.
   */
  source: DraftSource
  agent: LaunchChoice
}

interface NewChatProps {
  continuation: ChatContinuation | undefined
  /** The new chat is to know nothing of the other one. */
  onSourceRemoved: () => void
  /**
   * Sent with the start, and recorded for the chat once that has succeeded.
   */
  location: PanelLocation
  /** Each new number asks for the focus. */
  focusRequest: number
  /**
   * Gets the id that the page made, after a start of its own as well as after a takeover following
   * a reload.
   */
  onStarted: (sessionId: string) => void
  onAuthRequired: (attempt: SignInAttempt) => void
}

/** The first prompt of a chat with the assistant. */
export function NewChat(props: NewChatProps) {
  const { continuation, location, focusRequest, onSourceRemoved, onStarted, onAuthRequired } = props
  const source = continuation?.source.include ? continuation.source : undefined
  const t = useTranslation()
  const client = useBackendClient()
  const access = useFileAccess()
  const composer = useRef<PromptComposerHandle>(null)
  const prompt = sessionDrafts.draftOf(askOrvaneDraft)
  const stored = usePageValue(lastAgent)
  const queryClient = useQueryClient()
  // Worked out on the first render only. The agent of a continued chat wins, then the one used
  // last if the setting asks for it. An empty draft leaves the choice to `useComposerAgent`.
  const [draft, setDraft] = useState<DraftAgent>(() => {
    if (continuation) return { agent: launchChoiceOverrides(continuation.agent), agentChosen: true }
    const isKept = stored && startingAgentValueFor(askPanelSurface, queryClient) === 'last-used'
    return isKept ? { agent: stored, agentChosen: true } : {}
  })
  const composerAgent = useComposerAgent({ draft, onChange: setDraft, surface: askPanelSurface })
  const { picker, agent, error, isAgentMissing, isSettled, readSelection } = composerAgent
  const { mutateAsync: start } = useStartPanelSession(onAuthRequired)
  // Empty while no start is pending. Otherwise the id is looked up in the roster, where its
  // appearance shows that the session exists.
  const { sessionId: startedId } = usePageValue(lastStart)
  const { data: started } = useAgentSessionById(startedId)
  // The flag covers a start that this page is carrying out, the state one that the roster still
  // reports as coming up, for example after a reload.
  const isBusy = usePageValue(isStarting) || started?.state === 'spawning'
  const next = { sessionId: startedId, first: prompt }
  const { writesOn, editFirst } = useWritesOn(next, isBusy)
  useComposerFocus(composer, !writesOn)
  // With a source chat even a blank draft can be sent, because `send` then puts the continuation
  // prompt in its place.
  const isEmpty = useDraft(prompt, isBlankDraft) && !source
  const root = useRef<HTMLDivElement>(null)

  useEffect(() => composer.current?.focus(), [focusRequest])

  // The page was loaded anew while the chat started.
  const takeOver = useEffectEvent(async () => {
    // The sent words can only be taken out of a draft that has been loaded.
    await prompt.loaded
    const { sessionId, written, attachmentIds } = lastStart.read()
    // The start may have been forgotten or replaced during the wait. Its words must then not be
    // taken out of the draft.
    if (sessionId !== startedId) return
    prompt.write(withoutSent(prompt.read(), written.trim(), attachmentIds))
    forgetStart(sessionId)
    onStarted(sessionId)
  })
  // While `startChat` runs, `isBusy` holds the takeover back, since a successful start does the
  // same clearing up itself.
  const isThere = started !== undefined && !isBusy
  useEffect(() => {
    if (isThere) logFailure('showing a chat that has started', takeOver())
  }, [isThere])

  // Whoever is quick has asked before it is known which agent answers.
  const [awaited, setAwaited] = useState<string>()
  async function send(written: string): Promise<void> {
    // What was dictated a moment ago stands in the prompt, and is not drawn yet.
    const isSilent = written === '' && isBlankDraft(prompt.read())
    // Something has to be there to ask, be it a draft or a source chat, and the composer must have
    // finished preparing.
    const isWhole = (!isSilent || source !== undefined) && !composer.current?.isPreparing()
    // Remembers the text only if the agent is all that is missing. Any other attempt clears what
    // an earlier one left here.
    setAwaited(isWhole && !isSettled ? written : undefined)
    // Reads the flag itself, not `isBusy` from the last render. It is set before the first
    // `await`, so a second call right after the first already stops here.
    if (isStarting.read() || !isWhole || !isSettled) return
    isStarting.set(true)
    try {
      await startChat(isSilent ? continuationPrompt : written)
    } finally {
      // Also reached after the early returns of `startChat`. Without it the composer would stay
      // disabled.
      isStarting.set(false)
    }
  }

  async function startChat(text: string): Promise<void> {
    const selection = readSelection()
    const { adapterIdOverride: adapterId, accountId } = selection
    // Nothing has been stored or changed by now, so the question stays as it is.
    if (!agent || adapterId === null || !isStartable(agent)) return leadToInstall(root.current)
    // Taken before the first `await`, as the draft may grow later. `before` is what stood in the
    // draft and `text` what is sent. They differ when the continuation prompt stands in for a
    // blank draft.
    const { text: before, attachments: given } = prompt.read()
    const attachmentIds = given.map(({ id }) => id)
    // The separator keeps neighbouring parts apart: 'ab' and 'c' give another key than 'a' and
    // 'bc'. A change of agent, account, words, files or source makes it a different chat.
    const key = [adapterId, accountId, text, attachmentIds.join(), source?.sessionId].join('\0')
    const earlier = lastStart.read()
    if (earlier.key !== key) {
      const [chatId, promptId] = [crypto.randomUUID(), createId()]
      lastStart.update(() => ({ key, sessionId: chatId, initialPromptId: promptId, written: before, attachmentIds }))
    }
    // Either the pair just made or, for an unchanged key, that of the earlier attempt.
    const { sessionId, initialPromptId } = lastStart.read()
    const nextPrompt = sessionDrafts.draftOf(sessionId)
    // What was written while an earlier attempt was under way goes along with this one.
    if (earlier.sessionId !== '' && earlier.sessionId !== sessionId) {
      logFailure('moving the next prompt', moveDraft(sessionDrafts.draftOf(earlier.sessionId), nextPrompt, 'behind'))
    }

    const uploader = { ...createAttachmentUploader(client, access), attachLink: undefined }
    const uploaded = await uploadPromptAttachments(given, { kind: 'staging' }, uploader).catch(() => undefined)
    // A notice has told why.
    if (!uploaded) return
    updateAttachments(prompt, uploaded.updated)
    // Remembered before the request, so the choice is kept even if the start fails.
    lastAgent.update(() => selection)

    // Somebody may still be dictating: those words are not sent.
    const sent = { text: before, attachments: uploaded.updated }
    const request = {
      adapterId,
      accountId,
      ...startOptionsOf(selection),
      initialPrompt: text,
      attachments: uploaded.attachments,
      sessionId,
      initialPromptId,
      location,
      ...(source && { sourceSessionId: source.sessionId, origin: 'from-session' as const }),
    }
    // A notice tells why a chat could not start.
    const answer = await start(request).catch(() => undefined)
    // Draft and stored start both stay, so sending the same prompt again asks for the same session
    // id.
    if (!answer) return
    // Only an explicit `false` counts as undelivered; an answer without the field leaves the next
    // prompt alone.
    const { stagedMissing = [], promptDelivered, promptRetained } = answer
    // Somebody may have added to it by now.
    prompt.write(withoutSent(prompt.read(), before.trim(), attachmentIds))
    // What the agent didn't get stands in the composer of its chat.
    if (promptDelivered === false && !promptRetained) nextPrompt.write(mergeIntoDraft(nextPrompt.read(), sent))
    // Missing files don't undo the start: the warning lists them and the chat is shown all the
    // same.
    if (stagedMissing.length > 0) {
      toast.warning({
        title: t('taskComposer.stagedMissing.title'),
        message: t('taskComposer.stagedMissing.message'),
        items: stagedMissing.map((primary) => ({ primary })),
      })
    }
    // Comes before `onStarted`, so the location is on record by the time the panel turns to the
    // chat.
    recordReportedLocation(sessionId, location)
    onStarted(sessionId)
    // Clears the entry only if it still holds this id, so a newer start would be kept.
    forgetStart(sessionId)
  }
  const menu = useSessionComposerActions({
    taskId: undefined,
    // Read from the draft at the moment of sending, so words that are not drawn yet are included.
    readText: () => prompt.read().text,
    // Nobody awaits this promise, so a failure has to be caught here to be shown.
    send: (text) =>
      void send(text).catch((err: unknown) => toast.error({ title: errorMessage(err), message: null, cause: err })),
  })
  // If 'Where' was remembered and the draft now reads 'Where am', nothing is sent. On a match the
  // menu calls `send` again, which clears the remembered text because the agent is settled by
  // then.
  const sendAwaited = useEffectEvent(() => {
    // Whoever has gone on writing sends it once it is whole.
    if (prompt.read().text.trim() === awaited) menu.onSend({ kind: 'send' })
  })
  // Runs when a text is remembered or the agent becomes settled, not on each keystroke. Writing on
  // after a mismatch therefore sends nothing by itself.
  useEffect(() => {
    if (awaited !== undefined && isSettled) sendAwaited()
  }, [awaited, isSettled])
  // The first composer is hidden, not removed, while the next prompt is written. A retry from
  // there goes through `send`, which still asks this composer through its ref whether it is
  // preparing. The next prompt's composer has `focusRequest` as its key, so each new number mounts
  // it afresh.
  return (
    <div ref={root} className={styles.newChat}>
      <div className={styles.lead}>
        {isBusy ? (
          <p role="status">{t('chat.startingAgent', { name: agent?.name ?? '' })}</p>
        ) : (
          <p>{t('askOrvane.lead')}</p>
        )}
      </div>
      {error && <p role="alert">{error.message}</p>}
      {isAgentMissing && (
        <div data-agent-missing="">{agent ? <MissingAgent key={agent.id} agent={agent} /> : <NoAgentNotice />}</div>
      )}
      {writesOn && (
        <NextPromptComposer
          key={focusRequest}
          {...next}
          taskId={undefined}
          active
          isStarting={isBusy}
          onRetry={() => menu.onSend({ kind: 'send' })}
          onEditFirst={editFirst}
          access={access}
          dictationTarget={t('askOrvane.newChat')}
        />
      )}
      {!writesOn && startedId !== '' && <SetAsideNextPrompt {...next} />}
      <div hidden={writesOn}>
        <PromptComposer
          ref={composer}
          draft={prompt}
          access={access}
          disabled={isBusy}
          working={isBusy}
          label={t('askOrvane.prompt')}
          dictationTarget={t('askOrvane.newChat')}
          placeholder={t('askOrvane.placeholder')}
          suggestions={noSuggestions}
          addPastedText={usePastedTaskLinks(undefined, prompt)}
          onSend={() => menu.onSend({ kind: 'send' })}
          header={
            source && (
              <SegmentedChip className={styles.source}>
                <ChipLabel title={t('composer.sourceSession.detail', { name: source.title })}>
                  <MessagesSquare aria-hidden />
                  {t('composer.sourceSession.label', { name: source.title })}
                </ChipLabel>
                <ChipRemoveButton aria-label={t('composer.sourceSession.remove')} onClick={onSourceRemoved} />
              </SegmentedChip>
            )
          }
          options={<LaunchAgentSettings {...picker} strategy="acp" onStrategyChange={null} />}
        >
          <SendControl
            disabled={isBusy || isEmpty || isAgentMissing || (isSettled && !agent)}
            label={t('askOrvane.send')}
            shortcut={menu.sendShortcut}
            onSend={(action) => composer.current?.send(() => menu.onSend(action))}
          />
        </PromptComposer>
      </div>
    </div>
  )
}
