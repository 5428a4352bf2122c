/*
 * Shows the composer from which a task gets another session, and settles which agent runs it and
 * where. The choices live in the task's draft: the pickers write to it through change, and agent,
 * place and repository are derived from it on each render. A prompt travels from submit through
 * beginOnceKnown to begin, which hands it to useStartDraft. One that is sent before agents and
 * places are read waits in awaited, and an effect sends it on. During a start this composer is
 * locked, and a second one can take the next prompt. useDraftPlaces gives the task further places
 * to work in.
 */
import { GitBranch, MessagesSquare, NotebookText } from 'lucide-react'
import { useEffect, useEffectEvent, useMemo, useRef, useState, type ReactNode } from 'react'
import { agentPresetsKey, parseAgentPresets } from '#common/agents/selection/launch-options.ts'
import { cleanBranchName } from '#common/git/clean-branch-name.ts'
import type { StartedFrom } from '#common/tasks/launch.ts'
import type { PromptPreset } from '#contract/prompts/presets.ts'
import { leadToInstall } from '#ui/agents/install/lead-to-install.ts'
import { MissingAgent } from '#ui/agents/install/missing-agent.tsx'
import { NoAgentNotice } from '#ui/agents/install/no-agent-notice.tsx'
import { LaunchAgentSettings } from '#ui/agents/settings/launch-agent-settings.tsx'
import { isStartable } from '#ui/agents/startable-agents.ts'
import { ChipButton, ChipLabel, ChipRemoveButton, SegmentedChip } from '#ui/components/chips/segmented-chip.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { continuationPrompt, type ComposerDraft } from '#ui/foundation/drafts/composer-draft.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { useIsMounted } from '#ui/foundation/helpers/use-is-mounted.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { AddedFolder } from '#ui/providers/data/add-folder.ts'
import { countAttachments, isBlankDraft } from '#ui/session/composer/attachments/composer-attachment.ts'
import { useFileAccess } from '#ui/session/composer/attachments/file-access.ts'
import { usePastedTaskLinks } from '#ui/session/composer/attachments/pasted-task-links.ts'
import { ComposerToolButton } from '#ui/session/composer/composer-tool-button.tsx'
import type { PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { useDraft } from '#ui/session/composer/drafts/use-draft.ts'
import { PromptComposer, type PromptComposerHandle } from '#ui/session/composer/prompt-composer.tsx'
import { useSessionComposerActions } from '#ui/session/composer/send-menu/composer-actions.ts'
import { SendControl } from '#ui/session/composer/send-menu/send-control.tsx'
import { createAgentSuggestions } from '#ui/session/composer/suggestions/agent-suggestions.ts'
import { useComposerFocus } from '#ui/session/composer/use-composer-focus.ts'
import { overridesOfAgentConfig } from '#ui/session/data/agent-config.ts'
import { useMissingSessionPlace } from '#ui/session/data/missing-place.ts'
import { useTaskSessions } from '#ui/session/data/roster.ts'
import { useSessionPlaces, type SessionPlaceRow } from '#ui/session/workspace/sources/session-places.ts'
import { useBindTaskFsResource } from '#ui/work/tasks/task-resources.ts'
import { useCreateTaskWorktree } from '#ui/work/tasks/task-worktrees.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'
import { useFolderChoice } from '#ui/tasks/dialogs/add/locations/use-open-folder-pick.ts'
import { hasHadSession, useTaskLaunchPhase, useTaskSpawnFailure } from '#ui/tasks/launch/launch-progress.ts'
import { useComposerAgent } from '../agent/use-composer-agent.ts'
import { useRepoCommands } from '#ui/work/composer/repo-commands.ts'
import { ComposerCardTopRow, ComposerChipRow } from '#ui/work/composer/composer-card.tsx'
import { defaultStrategyValue } from '../repo/strategy-value.ts'
import { StrategyPicker } from '../repo/strategy-picker.tsx'
import { strategyPickerLabel } from '../repo/strategy-texts.ts'
import { agentOfDraft, withDraftAgent } from './draft-agent.ts'
import { useIsDraftStarting } from '#ui/work/composer/draft-starts.ts'
import { NextPromptComposer, SetAsideNextPrompt, useWritesOn } from './next-prompt.tsx'
import styles from './session-draft.module.css'
import { worktreeKeyOf } from '#ui/session/composer/drafts/start-from-draft.ts'
import { StartProblem } from './start-problem.tsx'
import { taskPromptDraft } from './task-prompt-draft.ts'
import { useDraftSettings } from './use-draft-settings.ts'
import { useStartDraft, type StartRequest } from './use-start-draft.ts'
import { WorkdirMenu } from './workdir-menu.tsx'

export interface DraftStartPaneProps {
  taskId: string
  /** Empty for the task's own draft. */
  draftId: string
  /** The pane is the one that the person works in: its prompt takes the focus when that begins. */
  active: boolean
  /** Where the session is to work while the draft names no place. */
  initialWorkdirKey?: string | undefined
  startedFrom?: StartedFrom
  /** Another way to begin, above the composer. */
  lead?: ReactNode
  /**
   * The draft has become a session. `attempt` is the draft's start; the draft goes on belonging to it until the page has put
   * the session into the draft's place: see `draftStarts`.
   */
  onLanded: (sessionId: string, attempt: AbortSignal) => void
}

/**
 * The text is what the agent is sent, and startedText is what stood in the draft at that moment.
 * They differ when an action or a source session supplies the words: an empty draft gives
 * startedText '' with a full text.
 */
type SentPrompt = Pick<StartRequest, 'text' | 'startedText' | 'action'>

const fromTaskPage: StartedFrom = { surface: 'session-picker', startedIn: 'task-page' }
/**
 * One shared array, so that the memoized suggestions below aren't built anew on each render while
 * there are no commands.
 */
const noCommands: readonly never[] = []

/** A removed worktree can be made again. In the task's own folder, an agent would find none of the code. */
const defaultPlace = (places: readonly SessionPlaceRow[]): SessionPlaceRow | undefined =>
  places.find(({ gone, worktreeId }) => !gone && worktreeId !== '') ??
  places.find(({ isFolder }) => !isFolder) ??
  places.find(({ gone }) => !gone)

/** The composer with which a task gets another session. */
export function DraftStartPane(props: DraftStartPaneProps) {
  const { taskId, draftId, active, initialWorkdirKey, startedFrom = fromTaskPage, lead, onLanded } = props
  const t = useTranslation()
  const client = useBackendClient()
  const access = useFileAccess()
  const composer = useRef<PromptComposerHandle>(null)
  // Limits the search for the place and agent buttons in begin to this pane.
  const root = useRef<HTMLDivElement>(null)
  // The identity matters: prompt is memoized on it, and the effect of useFirstPrompt depends on
  // prompt. A new object on each render would run both again each time.
  const ref = useMemo(() => ({ taskId, draftId }), [taskId, draftId])
  const prompt = useMemo(() => taskPromptDraft(ref), [ref])
  const settings = useDraftSettings(ref)
  const change = (next: (draft: ComposerDraft) => ComposerDraft) => taskDrafts.update(ref, next)

  const { workdirs, repositories, newWorktreeRepos, ready } = useSessionPlaces(taskId)
  const { branchTarget, source, taskContext } = settings
  // What the draft names goes before what the page suggests.
  const workdirKey = settings.workdirKey ?? initialWorkdirKey
  // Also one that was just added: its start asks whether it can be trusted.
  const targetRepo = branchTarget && repositories.find(({ id }) => id === branchTarget.repoId)
  // The default applies only when no key is named. A key that matches no row gives undefined, not
  // the default, so a session never starts somewhere other than the chosen place: begin then
  // points to the place choice.
  const place = workdirKey === undefined ? defaultPlace(workdirs) : workdirs.find(({ key }) => key === workdirKey)
  // A target repository goes before the place. Its new worktree doesn't exist until the start, so
  // the agent, the commands and the suggestions work from the repository's own path until then.
  const worktreePath = targetRepo?.path ?? place?.worktreePath
  const repoId = targetRepo?.id ?? place?.repoId ?? ''
  // Asked only about a place that is gone, and not while a new worktree is to be made instead. Its
  // autoRestore decides in begin whether the place is made again before the start.
  const home = useMissingSessionPlace(
    { taskId, repoId, worktreeId: place?.worktreeId ?? '' },
    { enabled: !targetRepo && place?.gone === true },
  )

  // The blank text and attachments only complete the shape of a draft: agentOfDraft reads neither.
  const composerAgent = useComposerAgent({
    draft: agentOfDraft({ ...settings, text: '', attachments: [] }),
    onChange: (next) => change((draft) => withDraftAgent(draft, next)),
    taskId,
    worktreePath,
    repoId,
  })
  const { picker, agent, agents, error, isAgentMissing, isSettled, runsInTerminal, readSelection } = composerAgent
  const { value: presets } = useAppSetting(agentPresetsKey)
  const { commands = noCommands, request } = useRepoCommands(agent?.id, worktreePath, { onDemand: true })
  const suggestions = useMemo(
    () => (worktreePath ? createAgentSuggestions(client, { repoId, worktreePath }, { commands, request }) : []),
    [client, repoId, worktreePath, commands, request],
  )

  useFirstPrompt(taskId, draftId, prompt)
  // A sign-in can be awaited in two ways, as the phase of a launch still under way or as a mark on
  // one that has failed. Either is enough.
  const isSignInAwaited = useTaskLaunchPhase(taskId) === 'awaiting-sign-in'
  const awaitsSignIn = useTaskSpawnFailure(taskId)?.awaitingSignIn === true || isSignInAwaited
  const start = useStartDraft({ ref, prompt, startedFrom, awaitsSignIn, onLanded })
  // Whoever is quick has written the prompt before it is known which agent gets it, and where.
  const [awaited, setAwaited] = useState<SentPrompt>()
  const isKnown = ready && isSettled
  // A waiting prompt counts as busy too, though nothing has been sent: otherwise a second Enter
  // would replace it. The first term asks about the draft and not about this component's own
  // mutation.
  const isBusy = useIsDraftStarting(ref) || start.isPending || awaited !== undefined
  // The id is taken from the draft's startIds, so it is there before a session is. It is empty as
  // long as the draft has none.
  const next = { sessionId: settings.startIds?.sessionId ?? '', first: prompt }
  const { writesOn, editFirst } = useWritesOn(next, isBusy)
  // Without the second condition, this composer and the one for the next prompt would both claim
  // the focus.
  useComposerFocus(composer, active && !writesOn)
  const isEmpty = useDraft(prompt, isBlankDraft)
  // No branch name at all is fine. A name of which cleanBranchName leaves nothing is not, and it
  // holds up the start just as a missing place does.
  const hasName = !branchTarget?.value.branchName || cleanBranchName(branchTarget.value.branchName) !== ''
  const isPlaced = targetRepo ? hasName : place !== undefined

  // Gives undefined for an agent that is listed but can't be started, and for any id while the
  // list is not there yet.
  const findStartable = (id: string | null) => agents?.find((each) => each.id === id && isStartable(each))
  /** The agent that an action names counts where it can be had, and the person has picked none for this session. */
  function findPinned({ agentConfig }: PromptPreset) {
    const pinned = overridesOfAgentConfig(agentConfig, parseAgentPresets(presets))
    return !settings.agentChosen && findStartable(pinned.adapterIdOverride) ? pinned : undefined
  }
  // Runs once agents and places are known, so whatever is missing now is really missing. The first
  // prompt is then brought back and the focus goes to the choice that is lacking. The place comes
  // first: with neither place nor agent, it is the place button that gets the focus.
  function begin(sent: SentPrompt): void {
    const pinned = sent.action && findPinned(sent.action)
    // The action's agent is used if findPinned lets it count, and otherwise what the picker holds
    // at this moment.
    const selection = pinned ?? readSelection()
    const starting = findStartable(selection.adapterIdOverride)
    if (!isPlaced || !starting) {
      editFirst()
      if (isPlaced && isAgentMissing) return leadToInstall(root.current)
      const missing = isPlaced ? 'data-agent-choice' : 'data-place-choice'
      return root.current?.querySelector<HTMLElement>(`[${missing}] button`)?.focus()
    }
    // These variables outlive the call: retry reads the text and the action from them, and the
    // messages above the composer read the agent.
    start.mutate({
      ...sent,
      agent: { ...selection, adapterIdOverride: starting.id },
      isPinned: pinned !== undefined,
      // Another agent may not know that way to run.
      strategy: starting.id === agent?.id ? picker.strategy : undefined,
      place: targetRepo ? undefined : place,
      repo: targetRepo,
      // As with a session that resumes: what the person has removed themselves comes back only when they say so.
      restorePlace: home.autoRestore ? () => home.recreate({ restore: true }) : undefined,
    })
  }
  // Dropped without a word while a start is under way or the composer is still preparing
  // something, since the prompt would go out incomplete.
  function submit(text: string, action?: PromptPreset): void {
    if (isBusy || composer.current?.isPreparing()) return
    // Blank text with an attachment is not silent: the attachment is a message in itself.
    const isSilent = text.trim() === '' && countAttachments(prompt.read().attachments) === 0
    // With a source session, silence means "go on": its firstPrompt is sent, or the general
    // continuation prompt if it has none.
    const said = isSilent && source?.include ? (source.firstPrompt ?? continuationPrompt) : text
    // If nothing took the place of the blank text, there is nothing to send and the composer just
    // gets the focus. An agent that runs in a terminal may start without a prompt.
    if (isSilent && said === text && !runsInTerminal) return composer.current?.focus()
    beginOnceKnown({ text: said, startedText: prompt.read().text, action })
  }
  // Repeats the last start as long as the draft still reads as it did then. After "Plan" was sent
  // from an empty draft, startedText and the draft are both '', so the action and its text go out
  // again. Once the person has edited the draft, the earlier action is dropped and the new words
  // are sent.
  function retry(): void {
    const { text } = prompt.read()
    // With these words, the person may have chosen an action.
    const again = text === start.variables?.startedText ? start.variables : undefined
    submit(again?.text || text, again?.action)
  }
  // Stores the prompt or clears it, depending on whether it can go now. The clearing matters when
  // the effect below calls this: it keeps the same prompt from being sent twice.
  function beginOnceKnown(sent: SentPrompt): void {
    setAwaited(isKnown ? undefined : sent)
    if (isKnown) begin(sent)
  }
  // An effect event sees the latest render, so a waiting prompt starts with the agent and the
  // place known by then, not with the unknown ones from when Enter was pressed. It also keeps the
  // function out of the effect's dependencies.
  const beginAwaited = useEffectEvent(beginOnceKnown)
  useEffect(() => {
    if (isKnown && awaited) beginAwaited(awaited)
  }, [isKnown, awaited])
  const menu = useSessionComposerActions({
    taskId,
    // Read when it is called, so the menu gets the current text without this pane having to render
    // on each keystroke.
    readText: () => prompt.read().text,
    send: (text, _options, action) => submit(text, action),
  })
  // The messages name the agent that was started, which isn't always the one in the picker: when
  // an action brings Bob while the picker shows Ada, it is Bob who failed to start. Before any
  // start, it is the picker's.
  const startedAgent = findStartable(start.variables?.agent.adapterIdOverride ?? null) ?? agent
  // Allows an empty prompt in the same cases in which submit finds something to do with it.
  const maySend = !isEmpty || source?.include === true || runsInTerminal

  const places = useDraftPlaces(taskId, workdirs, {
    isBusy,
    // The branch target has to go, because a target repository takes precedence over a place and
    // the pick would have no effect. In the other direction, selectRepo can leave the workdirKey:
    // it is ignored while there is a target repository.
    selectWorkdir: (key) => change(({ branchTarget: _target, ...draft }) => ({ ...draft, workdirKey: key })),
    selectRepo: (id) =>
      change((draft) => ({ ...draft, branchTarget: { repoId: id, value: defaultStrategyValue('worktree') } })),
  })
  // While the next prompt is written, the first composer is hidden and not unmounted, so its
  // handle stays usable and editFirst can show it again as it was. The attributes
  // data-place-choice and data-agent-choice are what begin looks for: renaming them, or moving the
  // button out of the span, would leave the focus where it is.
  return (
    <div ref={root} className={styles.pane}>
      <div className={styles.column}>
        {start.error && (
          <StartProblem
            error={start.error}
            name={startedAgent?.name ?? ''}
            accountId={start.variables.agent.accountId ?? null}
            onRetry={retry}
          />
        )}
        {error && <p role="alert">{error.message}</p>}
        {isAgentMissing && (
          <div data-agent-missing="">{agent ? <MissingAgent key={agent.id} agent={agent} /> : <NoAgentNotice />}</div>
        )}
        {isBusy ? startedAgent && <p role="status">{t('chat.startingAgent', { name: startedAgent.name })}</p> : lead}
        {writesOn && (
          <NextPromptComposer
            {...next}
            taskId={taskId}
            active={active}
            isStarting={isBusy}
            onRetry={retry}
            onEditFirst={editFirst}
            access={access}
            dictationTarget={t('taskDetail.session.new')}
            suggestions={suggestions}
          />
        )}
        {!writesOn && next.sessionId !== '' && <SetAsideNextPrompt {...next} />}
        <div hidden={writesOn}>
          <PromptComposer
            ref={composer}
            draft={prompt}
            access={access}
            disabled={isBusy}
            working={isBusy}
            label={t('taskComposer.sessionPrompt')}
            dictationTarget={t('taskDetail.session.new')}
            placeholder={t('taskComposer.sessionPlaceholder')}
            suggestions={suggestions}
            addPastedText={usePastedTaskLinks(taskId, prompt)}
            onSend={() => menu.onSend({ kind: 'send' })}
            header={
              <>
                <ComposerCardTopRow>
                  <span data-place-choice="" className={styles.choice}>
                    <WorkdirMenu
                      workdirs={workdirs}
                      repos={newWorktreeRepos}
                      chosen={place}
                      targetRepo={targetRepo}
                      disabled={isBusy}
                      onPickWorkdir={({ key }) => places.selectWorkdir(key)}
                      onPickRepo={({ id }) => places.selectRepo(id)}
                      onAdd={() => void places.chooseFolder()}
                    />
                  </span>
                </ComposerCardTopRow>
                {(targetRepo || source?.include) && (
                  <ComposerChipRow>
                    {targetRepo && branchTarget && (
                      <SegmentedChip>
                        <StrategyPicker
                          repo={targetRepo}
                          value={branchTarget.value}
                          offersCurrent={false}
                          onChange={(value) =>
                            change((draft) => ({ ...draft, branchTarget: { ...branchTarget, value } }))
                          }
                        >
                          <ChipButton chevron disabled={isBusy}>
                            <GitBranch aria-hidden />
                            {cleanBranchName(branchTarget.value.branchName) ||
                              strategyPickerLabel(branchTarget.value, undefined, t)}
                          </ChipButton>
                        </StrategyPicker>
                      </SegmentedChip>
                    )}
                    {source?.include && (
                      <SegmentedChip>
                        <ChipLabel title={t('composer.sourceSession.detail', { name: source.title })}>
                          <MessagesSquare aria-hidden />
                          {t('composer.sourceSession.label', { name: source.title })}
                        </ChipLabel>
                        <ChipRemoveButton
                          aria-label={t('composer.sourceSession.remove')}
                          onClick={() => change((draft) => ({ ...draft, source: { ...source, include: false } }))}
                        />
                      </SegmentedChip>
                    )}
                  </ComposerChipRow>
                )}
              </>
            }
            options={
              <>
                <ComposerToolButton
                  iconOnly
                  tooltip={t('taskComposer.taskContext')}
                  aria-label={t('taskComposer.taskContext')}
                  aria-pressed={taskContext !== false}
                  onClick={() =>
                    change(({ taskContext: before, ...draft }) => ({
                      ...draft,
                      ...(before !== false && { taskContext: false }),
                    }))
                  }
                >
                  <NotebookText aria-hidden />
                </ComposerToolButton>
                <span data-agent-choice="" className={styles.choice}>
                  <LaunchAgentSettings {...picker} />
                </span>
              </>
            }
          >
            <SendControl
              disabled={isBusy || !maySend}
              label={t('taskComposer.startSession')}
              shortcut={menu.sendShortcut}
              onSend={(action) => composer.current?.send(() => menu.onSend(action))}
              actions={menu.actions}
              actionsDisabled={isBusy}
            />
          </PromptComposer>
        </div>
      </div>
    </div>
  )
}

/** Whoever starts the first session of a task by hand has there what the task was written with. */
function useFirstPrompt(taskId: string, draftId: string, draft: PromptDraft): void {
  const { data: task } = useTask(taskId)
  const { data: sessions } = useTaskSessions(taskId)
  const phase = useTaskLaunchPhase(taskId)
  // One that still waits for a sign-in can be started with another agent.
  const isUnderWay = phase !== undefined && phase !== 'awaiting-sign-in'
  // An archived one is not among the sessions.
  const isFirst = task && !hasHadSession(task) && sessions?.length === 0
  // Stays '' until both the task and its sessions are read, since an unread list might still hold
  // a session. Other drafts than the task's own are never filled.
  const text = draftId === '' && isFirst && !isUnderWay ? (task.prompt ?? '') : ''
  useEffect(() => {
    if (text === '') return
    // Waits for the saved draft and looks again, so that words which were stored or typed
    // meanwhile win over the task's prompt. The effect runs again only when the draft or that
    // prompt changes, so a text that the person deletes does not come straight back.
    void draft.loaded.then(() => {
      if (draft.read().text === '') draft.setText(text)
    })
  }, [draft, text])
}

/**
 * The two selections write to the draft, which is the pane's to change. This hook only decides
 * which of them to call.
 */
interface PlaceChoice {
  isBusy: boolean
  selectWorkdir: (key: string) => void
  selectRepo: (repoId: string) => void
}

/** Chooses among the places of a task, and gives it others. */
function useDraftPlaces(taskId: string, workdirs: readonly SessionPlaceRow[], choice: PlaceChoice) {
  const t = useTranslation()
  const { isBusy, selectRepo, selectWorkdir } = choice
  const { choose, isPending } = useFolderChoice()
  const { mutateAsync: bind } = useBindTaskFsResource({ failed: null })
  const { mutateAsync: createWorktree } = useCreateTaskWorktree({ failed: null })
  const isMounted = useIsMounted()

  // Gives the task the added folder and returns the key of the place to select, or undefined when
  // a repository has been selected instead.
  async function addLocation(added: AddedFolder): Promise<string | undefined> {
    if (added.kind === 'folder') {
      const { id: resourceId } = added.resource
      await bind({ taskId, resourceId })
      // Has to equal the key of the row that the new folder gets among the workdirs, or the pane
      // finds no place for it. Task "quick" and resource "r1" give "quick:r1".
      return `${taskId}:${resourceId}`
    }
    const { repo, worktree } = added
    // A repository, or its main worktree, is not used as a place itself. It becomes the target in
    // which the session gets a new worktree.
    if (!worktree || worktree.isMainWorktree) {
      selectRepo(repo.id)
      return undefined
    }
    // A worktree that the task has already is just selected, without being bound a second time.
    const known = workdirs.find(({ worktreeId }) => worktreeId === worktree.id)
    if (known) return known.key
    const repoConfig = {
      repoId: repo.id,
      repoPath: repo.path,
      strategy: 'existing-worktree',
      worktreeId: worktree.id,
    } as const
    // Awaited before the key is returned, so a failure reaches add and the draft is never pointed
    // at a place that the task did not get.
    await createWorktree({ taskId, repoConfig })
    return worktreeKeyOf(taskId, worktree.id)
  }
  async function add(added: AddedFolder, canRetry: boolean): Promise<void> {
    try {
      const key = await addLocation(added)
      // If the pane has been left meanwhile, the task keeps the new place but the draft is not
      // changed behind the person's back.
      if (key !== undefined && isMounted()) selectWorkdir(key)
    } catch (err) {
      // A worktree is named by its branch, and by its repository when it has none.
      const name = added.kind === 'folder' ? added.resource.name : (added.worktree?.branch ?? added.repo.name)
      // Runs the whole attempt again with the same folder, so the person need not choose it anew.
      // A further failure offers the same button.
      const retry = { label: t('agent.retry'), effect: 'in-place', onClick: () => void add(added, canRetry) } as const
      toast.error({
        title: t('taskDetail.addDialog.locationList.addFailed', { name }),
        cause: err,
        ...(canRetry && { actions: [retry] }),
      })
    }
  }
  return {
    selectWorkdir,
    selectRepo,
    async chooseFolder(): Promise<void> {
      if (isBusy || isPending) return
      // Nothing happens if the choice yields no folder. Only the failure of a plain folder offers
      // another try; that of a repository or worktree is just reported.
      const added = await choose()
      if (added) await add(added, added.kind === 'folder')
    },
  }
}
