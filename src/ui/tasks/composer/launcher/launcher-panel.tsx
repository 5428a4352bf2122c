/*
 * Shows the dialog in which a new task is composed, either on the launcher's standing draft or on
 * a composition made from a seed. A seed first passes through the lookup of its pull request, then
 * gets a composition of its own; on closing, what the person changed of it is joined to the
 * standing draft. Both ways end in the same composer, whose code is loaded on demand, while a
 * plain text field writes to the same prompt draft. Callbacks that can outlive the dialog compare
 * the launcher's generation with the one they were opened in.
 */
import { useQuery } from '@tanstack/react-query'
import { useRouter } from '@tanstack/react-router'
import { useEffect, useEffectEvent, useState } from 'react'
import { TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { Dialog, DialogContent, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { matchesCombo } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import type { LauncherSeed } from '#ui/foundation/launcher/launcher-seed.ts'
import { closeLauncher, readLauncherState, type LauncherTab } from '#ui/foundation/launcher/launcher-state.ts'
import { useRevealTask, useShowTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ResidencyFallback, trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { providerPullRequestQuery } from '#ui/providers/data/item-queries.ts'
import type { PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { useDraft } from '#ui/session/composer/drafts/use-draft.ts'
import { holdEarlyWords, isWritingOn } from '#ui/session/composer/early-words.ts'
import { useSendShortcut } from '#ui/session/composer/send-menu/composer-actions.ts'
import { resolvePrHeadLaunch } from '#ui/tasks/launch/links/launch-links.ts'
import { usePreloadedTaskPage, useStartLaunch } from '#ui/tasks/launch/use-start-launch.ts'
import { ComposerCardFrame } from '#ui/work/composer/composer-card.tsx'
import {
  endLateWords,
  joinLauncher,
  keepLateWords,
  launcherComposition,
  seededComposition,
  type TaskComposition,
} from '../new-task/composition.ts'
import { sameDraftValue } from '../staged/new-task-draft.ts'
import type { NewTaskSeed } from '#ui/work/composer/staged-resources.ts'
import { fromLauncherSeed } from './launcher-seeds.ts'
import styles from './launcher.module.css'

/**
 * Loaded on demand, so the dialog can open before this module has arrived.
 */
const NewTaskComposer = trackLazyResidency(() => import('../new-task/new-task-composer.tsx'), 'NewTaskComposer')

/**
 * Bounds how long the composer is held back: after 5 seconds the seed goes on without an answer.
 */
const longestLookupMs = 5_000

/** A task that starts from a pull request works on that one's branch, as soon as its provider has named it. */
function useHeadLookup(seed: NewTaskSeed): NewTaskSeed | undefined {
  const client = useBackendClient()
  const { prHeadLookup: asked } = seed
  const providerId = asked?.providerId as Parameters<typeof providerPullRequestQuery>[1]['providerId'] | undefined
  const lookup = asked && providerId ? { url: asked.url, providerId, visibility: 'repository' as const } : undefined
  // A hook has to run in every render, so a seed without a lookup gets a query with filler
  // arguments, which `enabled` keeps from fetching.
  const { data, isPending } = useQuery({
    ...providerPullRequestQuery(client, lookup ?? { url: '', providerId: 'github' }),
    enabled: lookup !== undefined,
    retry: false,
  })
  const [isLate, setLate] = useState(false)
  // Counts from the mount, not from the start of a request, and the cleanup stops it when the
  // dialog closes first.
  useEffect(() => {
    const timer = setTimeout(() => setLate(true), longestLookupMs)
    return () => clearTimeout(timer)
  }, [])
  // Undefined means "keep waiting". `lookup` must be tested too, because a disabled query without
  // data stays pending. A failed query is no longer pending, and as nothing is retried, the seed
  // then goes on at once with null.
  if (lookup && isPending && !isLate) return undefined
  return resolvePrHeadLaunch(seed, data?.pullRequest ?? null)
}

interface LauncherPanelProps {
  /**
   * Undefined opens the launcher's own standing draft.
   */
  seed: LauncherSeed | undefined
  tab: LauncherTab | undefined
}

export function LauncherPanel({ seed, tab }: LauncherPanelProps) {
  const t = useTranslation()
  const { history } = useRouter()
  // Held in state, so that it stays the path of the opening while the person is led elsewhere;
  // closing compares against it.
  const [openedAt] = useState(() => history.location.pathname)
  usePreloadedTaskPage()
  return (
    <Dialog open onOpenChange={closeLauncher}>
      <DialogContent
        data-slot="launcher"
        aria-describedby={undefined}
        className={styles.panel}
        onOpenAutoFocus={(event) => {
          // The dialog itself takes the focus instead of a field, so an Enter that was meant for
          // something else neither sends the prompt nor presses a button.
          if (!seed?.autoStart) return
          event.preventDefault()
          ;(event.currentTarget as HTMLElement).focus()
        }}
        onCloseAutoFocus={(event) => {
          // It has led to a task, which takes the focus as soon as one can write there. Until then, what somebody types
          // on would press the button that has opened this, or archive the task whose row had the focus.
          if (history.location.pathname !== openedAt || isWritingOn()) event.preventDefault()
        }}
        onEscapeKeyDown={(event) => {
          // A list of suggestions closes first.
          if (document.activeElement?.ariaExpanded === 'true') event.preventDefault()
        }}
      >
        <DialogTitle>{t('sessions.action.newTask')}</DialogTitle>
        {seed ? (
          <SeededLauncher seed={fromLauncherSeed(seed)} tab={tab} />
        ) : (
          <LauncherComposer composition={launcherComposition()} isAskedFor={false} tab={tab} />
        )}
      </DialogContent>
    </Dialog>
  )
}

/**
 * `useHeadLookup` returns undefined while it waits, which shows the busy frame. The composer is
 * mounted with the resolved seed, since it reads its seed just once.
 */
function SeededLauncher({ seed, tab }: { seed: NewTaskSeed; tab: LauncherTab | undefined }) {
  const resolved = useHeadLookup(seed)
  return resolved ? (
    <SeededComposer seed={resolved} isAskedFor={seed.autoStart === true} tab={tab} />
  ) : (
    <ComposerCardFrame working aria-busy className={styles.waiting} />
  )
}

interface LauncherComposerProps {
  /**
   * True when the seed asks for a start by itself: the prompt then takes no focus, and a send key
   * pressed during loading is not remembered.
   */
  isAskedFor: boolean
  tab: LauncherTab | undefined
}

/** What the person has changed of it and left joins what stands in the launcher. */
function SeededComposer({ seed, ...props }: LauncherComposerProps & { seed: NewTaskSeed }) {
  // Made once per mount. If the lookup answers after the time limit, the new `seed` no longer
  // changes this composition.
  const [composition] = useState(() => seededComposition(seed))
  const [initial] = useState(() => whatIsWritten(composition))
  const leave = useEffectEvent(() => {
    const left = composition.toSeed()
    // An empty prompt without attachments counts as nothing to keep, even when folders or links
    // are still staged.
    const { text, attachments } = composition.prompt.read()
    const isGone = text === '' && attachments.length === 0
    if (isGone || sameDraftValue(whatIsWritten(composition), initial)) return
    logFailure('keeping what was made of a task', joinLauncher(left))
  })
  // The cleanup first joins what stands at closing, then hands the composition to `keepLateWords`
  // for text that still arrives, such as dictation. Opening the next seeded composer ends that
  // wait.
  useEffect(() => {
    endLateWords()
    return () => {
      leave()
      keepLateWords(composition)
    }
  }, [composition])
  return <LauncherComposer composition={composition} {...props} />
}

/** Without what the composer settles by itself. */
function whatIsWritten({ prompt, content }: TaskComposition) {
  // Attachments are reduced to their ids, so that two snapshots can be compared by value. Content
  // that has not been read yet counts as no folders and no links.
  const { text, attachments } = prompt.read()
  const { folders = [], links = [] } = content.read()?.staged ?? {}
  return { text, attachments: attachments.map(({ id }) => id), folders, links }
}

function LauncherComposer({ composition, isAskedFor, tab }: LauncherComposerProps & { composition: TaskComposition }) {
  const showTask = useShowTask()
  const revealTask = useRevealTask()
  const startLaunch = useStartLaunch()
  // Remembers a send key pressed in the light editor, and passes it on to the real composer once
  // that has loaded.
  const [isSent, setSent] = useState(false)
  const [opening] = useState(() => readLauncherState().launcherGeneration)
  return (
    <ResidencyFallback fallback={<LightPromptEditor draft={composition.prompt} onSend={() => setSent(!isAskedFor)} />}>
      <NewTaskComposer
        composition={composition}
        isSent={isSent}
        startedFrom={{ surface: 'launcher' }}
        isAskedFor={isAskedFor}
        takesFocus={!isAskedFor}
        initialTab={tab}
        showTask={revealTask}
        onLaunch={(launch) => {
          // Words are held for the new task only while this very opening is still on screen; in a
          // later one, typing belongs to the next task.
          const { launcherOpen, launcherGeneration } = readLauncherState()
          if (launcherOpen && launcherGeneration === opening) holdEarlyWords(launch.request.taskId)
          startLaunch(launch)
        }}
        onLaunched={({ request: { taskId } }) => {
          // Whoever has left it, and writes the next task by now, goes on with that.
          const { launcherOpen, launcherGeneration } = readLauncherState()
          // If this was opening 4 and the launcher is open again as 5, the focus is left there. If
          // the launcher is closed, or still shows 4, the result is 'stay'.
          showTask({ taskId }, { focus: launcherOpen && launcherGeneration !== opening ? 'leave' : 'stay' })
        }}
      />
    </ResidencyFallback>
  )
}

/** Takes what is typed while the composer's code is on its way. */
function LightPromptEditor({ draft, onSend }: { draft: PromptDraft; onSend: () => void }) {
  // It edits the composition's own draft, so nothing has to be copied when the real composer takes
  // its place.
  const t = useTranslation()
  const sendCombo = useSendShortcut()
  return (
    <ComposerCardFrame>
      <TextArea
        size="md"
        aria-label={t('taskComposer.prompt')}
        placeholder={t('taskComposer.promptPlaceholder')}
        value={useDraft(draft, ({ text }) => text)}
        onChange={(event) => draft.setText(event.currentTarget.value)}
        onKeyDown={(event) => {
          // An Enter that confirms a candidate of an input method belongs to the text and must not
          // send it.
          if (event.nativeEvent.isComposing || !matchesCombo(event.nativeEvent, sendCombo)) return
          event.preventDefault()
          onSend()
        }}
      />
    </ComposerCardFrame>
  )
}
