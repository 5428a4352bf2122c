/*
 * Holds a new task while it is written and turns it into a launch. The prompt, the staged places
 * and links and the agent live in the composition, and the components here read it and write
 * changes back. Sending runs from the button through the prompt composer to submit, which waits
 * until agent and places are known, lets the trust question come first and then calls start. The
 * mutation of useLaunch uploads attachments, prepares the launch, hands it over and empties the
 * composition last, so a failure on the way leaves what was written in place.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query'
import { ArrowUp, CircleDot, GitPullRequest, ShieldQuestion } from 'lucide-react'
import { useEffect, useEffectEvent, useMemo, useRef, useState, type ComponentProps, type ReactNode } from 'react'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { StartedFrom } from '#common/tasks/launch.ts'
import { actionsSettingKey, listActions, parseActionsSetting } from '#contract/prompts/actions.ts'
import { leadToInstall } from '#ui/agents/install/lead-to-install.ts'
import { MissingAgent } from '#ui/agents/install/missing-agent.tsx'
import { NoAgentNotice } from '#ui/agents/install/no-agent-notice.tsx'
import { LaunchAgentSettings } from '#ui/agents/settings/launch-agent-settings.tsx'
import { isStartable } from '#ui/agents/startable-agents.ts'
import { HideFromStage, ShowFromStage } from '#ui/components/fit/fit-stage.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import type { LauncherTab } from '#ui/foundation/launcher/launcher-state.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import type { ShowTaskRequest } from '#ui/foundation/routes/show-task.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { countAttachments } from '#ui/session/composer/attachments/composer-attachment.ts'
import { useFileAccess } from '#ui/session/composer/attachments/file-access.ts'
import { uploadPromptAttachments } from '#ui/session/composer/attachments/upload-attachments.ts'
import { createAttachmentUploader } from '#ui/session/composer/attachments/uploader.ts'
import { useDraft } from '#ui/session/composer/drafts/use-draft.ts'
import { PromptComposer, type PromptComposerHandle } from '#ui/session/composer/prompt-composer.tsx'
import { createAgentSuggestions } from '#ui/session/composer/suggestions/agent-suggestions.ts'
import { useComposerFocus } from '#ui/session/composer/use-composer-focus.ts'
import { ContinueExternalPill } from '#ui/session/workspace/external/continue-external.tsx'
import { preferredActionKeys, sortActions } from '#ui/work/items/preferred-actions.ts'
import { useFsResources, useRepositoryList } from '#ui/work/tasks/places.ts'
import { AddResourceDialog } from '#ui/tasks/dialogs/dialogs.tsx'
import { nameOfCloneUrl } from '#ui/work/launch/pasted-repo.ts'
import { repoPlaceKey } from '#ui/tasks/launch/places/place-key.ts'
import { useComposerAgent } from '../agent/use-composer-agent.ts'
import { useRepoCommands } from '#ui/work/composer/repo-commands.ts'
import { ComposerCardTopRow } from '#ui/work/composer/composer-card.tsx'
import { configOfAddedRepo } from '../repo/place-config.ts'
import { defaultStrategyValue, useWorkingCopyMode } from '../repo/strategy-value.ts'
import type { PendingClone, StagedFolder, StagedResources } from '#ui/work/composer/staged-resources.ts'
import { removeStaged } from '../staged/removal.ts'
import { changeStagedRepo, stageClone, stageFolder, stageRepo } from '../staged/stage-repo.ts'
import { TrustAskPopover } from '../trust/trust-ask.tsx'
import { untrustedStagedLocations, type UntrustedStagedLocations } from '../trust/untrusted-locations.ts'
import { rememberRepositories, useAutoSeed } from './auto-seed.ts'
import type { CompositionContent, TaskComposition } from './composition.ts'
import { ContinueConversation, useFindsConversations } from './continue-conversation.tsx'
import styles from './new-task.module.css'
import { PlacePicker } from './place-picker.tsx'
import { prepareLaunch, type ComposedLaunch } from './prepare-launch.ts'
import { stagedAsResources } from './staged-as-resources.ts'
import { StagedResourceChips } from './staged-chips.tsx'
import { usePastes } from './use-pastes.ts'

export interface NewTaskComposerProps {
  /**
   * Owned by the caller, so what is written outlives the components below, for instance while the
   * list of conversations is shown instead of them.
   */
  composition: TaskComposition
  startedFrom: StartedFrom
  /** A link asks for the start. It is shown, and only the person starts it. */
  isAskedFor?: boolean
  /** The person has sent it before the composer was there. */
  isSent?: boolean
  /** Off where a key that was meant for something else must not start anything. */
  takesFocus?: boolean
  /** Lets the person choose what the task is for, first of all. */
  initialTab?: LauncherTab | undefined
  /** The composer is emptied once it resolves. */
  onLaunch: (launch: ComposedLaunch) => void | Promise<void>
  /** Runs when the next page would find the composer empty too. */
  onLaunched?: (launch: ComposedLaunch) => void
  /** Shows a task that is there: a conversation that was begun outside of Orvane can become one here too. */
  showTask: (request: ShowTaskRequest) => void
}

/**
 * The intersection with string drops undefined from the optional prop, so that a category can be
 * told from no open dialog, which is null.
 */
type AddedCategory = ComponentProps<typeof AddResourceDialog>['initialCategory'] & string

/**
 * One object for the whole module: a new empty array on each render would count as a changed
 * dependency and rebuild the suggestions each time.
 */
const noCommands = { commands: [], request() {} }

/** Where a new task is written: what is to be done, where, and by which agent. Whatever goes wrong, all of it stays. */
export function NewTaskComposer(props: NewTaskComposerProps) {
  // Null until there is content to show; nothing is drawn before that, so LoadedComposer can rely
  // on having it from its first render.
  const content = usePageValue(props.composition.content)
  const [isChoosing, setChoosing] = useState(false)
  // Stays true once the list of conversations was opened, unlike isChoosing. Coming back mounts
  // LoadedComposer anew, and its awaited state would start from isSent again and send a task the
  // person had turned away from.
  const [wasChoosing, setWasChoosing] = useState(false)
  const offersConversations = useFindsConversations()
  if (!content) return null
  const choose = () => {
    setChoosing(true)
    setWasChoosing(true)
  }
  // This takes LoadedComposer out of the tree. Its own state, such as an open dialog or an awaited
  // send, is lost, while draft and staged places remain in the composition.
  if (isChoosing) {
    return <ContinueConversation staged={content.staged} showTask={props.showTask} onBack={() => setChoosing(false)} />
  }
  const way = offersConversations && <ContinueExternalPill open={false} onToggle={choose} />
  // isSent has to stand after the spread, or the unchanged prop would win over the one that
  // wasChoosing holds back.
  return <LoadedComposer {...props} isSent={props.isSent && !wasChoosing} content={content} trailing={way} />
}

interface LoadedComposerProps extends NewTaskComposerProps {
  content: CompositionContent
  /** At the end of the first row. */
  trailing: ReactNode
}

/**
 * Draws the composer for content that is there, and decides when a send may become a launch. Three
 * things can hold it back: a place or agent that isn't known yet, a trust question, and an empty
 * prompt where one is needed.
 */
function LoadedComposer(props: LoadedComposerProps) {
  const { composition, content, initialTab, isAskedFor = false, isSent = false, takesFocus = true, trailing } = props
  const { prompt: draft, change } = composition
  const { staged, seededLinkUrls } = content
  const t = useTranslation()
  const client = useBackendClient()
  const access = useFileAccess()
  const composer = useRef<PromptComposerHandle>(null)
  const root = useRef<HTMLDivElement>(null)
  // Read on the first render only, so a later change of initialTab opens nothing. The tab 'issues'
  // opens the dialog at 'issue'; 'scratch' or no tab leaves it closed.
  const [adding, setAdding] = useState(initialTab && initialTab !== 'scratch' ? categoryOfTab[initialTab] : null)
  const [mode] = useWorkingCopyMode()
  const defaultValue = defaultStrategyValue(mode)
  // Takes a function instead of a value, so that two changes in a row build on each other and not
  // both on the staged resources of the last render. The agent and the rest of the content are
  // kept.
  const changeStaged = (next: (staged: StagedResources) => StagedResources) =>
    change((before) => ({ ...before, staged: next(before.staged) }))

  const isPlaced = useAutoSeed(composition, staged)
  const pastes = usePastes(composition, staged, defaultValue)
  // The first repository goes before the first folder. This one place decides where the agent, its
  // commands and the suggestions are looked up, even if more places are staged.
  const place = staged.repos[0]?.config ?? staged.folders[0]
  // Only the config of a repository has repoPath, which tells the two shapes apart. With nothing
  // staged, the path is undefined and there are no suggestions.
  const worktreePath = place && ('repoPath' in place ? place.repoPath : place.path)
  const repoId = staged.repos[0]?.config.repoId ?? ''
  const { picker, agent, agents, error, isAgentMissing, isSettled, runsInTerminal, readSelection } = useComposerAgent({
    draft: content.agent,
    // The choice is written into the composition, so that it is still there when this component is
    // mounted again.
    onChange: (next) => change((before) => ({ ...before, agent: next })),
    worktreePath,
    repoId,
  })
  const commands = useRepoCommands(agent?.id, worktreePath, { onDemand: true })
  const { commands: known = noCommands.commands, request } = commands
  // Built anew only when the place or the commands change, not with each typed letter.
  const suggestions = useMemo(
    () => (worktreePath ? createAgentSuggestions(client, { repoId, worktreePath }, { commands: known, request }) : []),
    [client, repoId, worktreePath, known, request],
  )
  useComposerFocus(composer, takesFocus)

  // Drawn text, used for the chips. Starting reads the draft itself, which can be ahead of this
  // value.
  const text = useDraft(draft, (written) => written.text)
  const issuePrompt = useIssuePrompt(staged)
  const launch = useLaunch(props)
  const trust = useTrustQuestion(staged)
  // A staged link says enough to start without a word, and so does an agent that runs in a
  // terminal, where the prompt can follow.
  const mayBeSilent = staged.links.length > 0 || runsInTerminal
  // Starts the launch, or leads the person to what is still lacking: first the agent, then the
  // text. It asks nothing about trust, so callers must have settled that before.
  function start(): void {
    // A second press while a launch is under way would make a second task of the same draft.
    if (launch.isPending) return
    // Read at this moment for the same reason as the draft below: the rendered choice may be
    // older.
    const selection = readSelection()
    const { adapterIdOverride } = selection
    // The null check also narrows the type, since a launch needs a definite adapter id.
    if (!agent || adapterIdOverride === null || !isStartable(agent)) {
      if (isAgentMissing) return leadToInstall(root.current)
      return root.current?.querySelector<HTMLElement>('[data-agent-choice] button')?.focus()
    }
    // Dictated words are sent before this component is drawn with them.
    const written = draft.read()
    // Spaces and line breaks alone count as empty, but a single attachment is enough: blank text
    // with one file is sent, blank text without any puts the focus back into the prompt.
    const isEmpty = written.text.trim() === '' && countAttachments(written.attachments) === 0
    if (isEmpty && !mayBeSilent) return composer.current?.focus()
    // The staged places are those of this render. Text and attachments aren't passed, as the
    // mutation reads them from the draft.
    launch.mutate({ content, agent: { ...selection, adapterIdOverride }, strategy: picker.strategy, issuePrompt })
  }
  // Whoever is quick has written the task before it is known which agent does it, and where.
  const [openingPlaces, setOpeningPlaces] = useState(0)
  // A count and not a flag, because lookups can overlap: with two under way it goes from 2 to 1
  // when the first ends, and the composer still isn't ready.
  const isReady = isSettled && isPlaced && openingPlaces === 0
  // True while a send waits for readiness. It begins as true if the person had sent the task
  // before this component was there, and the effect below then carries it out.
  const [isAwaited, setAwaited] = useState(isSent)
  // Holds back sending while a place is looked up. The promise must resolve, as that of the place
  // picker does after a failure too, since the count comes down only after it.
  async function awaitPlace(opening: Promise<boolean>): Promise<void> {
    setOpeningPlaces((count) => count + 1)
    const isPicked = await opening
    // Nothing starts by itself in another place than the person has chosen.
    if (!isPicked) setAwaited(false)
    // Comes after the awaited send is withdrawn; the other way round, the composer could become
    // ready with the send still waiting and start without the place.
    setOpeningPlaces((count) => count - 1)
  }
  // Handles each send, whether pressed now or awaited from before. If the composer isn't ready,
  // the wish is noted and the effect calls this again later.
  function submit(): void {
    if (composer.current?.isPreparing()) return
    // Also clears the wish once all is ready, so that the effect doesn't send a second time when
    // readiness comes and goes.
    setAwaited(!isReady)
    // The order matters: asks opens the question as a side effect, so it runs only when a start
    // would really follow. If it returns true, start is left to the answer in the popover.
    if (isReady && !trust.asks()) start()
  }
  // Lets the effect call the submit of the latest render without running again whenever that
  // function is a new one.
  const submitAwaited = useEffectEvent(submit)
  // Someone sends before the agent is settled: isAwaited is true and isReady false, so nothing
  // happens. Once the agent is settled, isReady turns true, this runs, and submit clears the wish
  // and goes on.
  useEffect(() => {
    if (isAwaited && isReady) submitAwaited()
  }, [isAwaited, isReady])

  const addClone = (clone: PendingClone) => changeStaged((before) => stageClone(before, clone))
  const addFolder = (folder: StagedFolder) => changeStaged((before) => stageFolder(before, folder))
  const remove = (keys: readonly string[]) => changeStaged((before) => removeStaged(before, keys, seededLinkUrls))
  const focus = () => composer.current?.focus()

  return (
    <div ref={root} className={styles.composer}>
      {isAskedFor && (
        <NoticeCard tone="warning" icon={ShieldQuestion} title={t('taskComposer.start.fromLink.title')}>
          <p>{t('taskComposer.start.fromLink.body')}</p>
        </NoticeCard>
      )}
      <PromptComposer
        ref={composer}
        draft={draft}
        access={access}
        label={t('taskComposer.prompt')}
        dictationTarget={t('sessions.action.newTask')}
        placeholder={t(issuePrompt ? 'taskComposer.issuePlaceholder' : 'taskComposer.promptPlaceholder')}
        suggestions={suggestions}
        addPastedText={(pasted) => {
          pastes.paste(pasted)
          // The agent reads the address too.
          return false
        }}
        onSend={submit}
        header={
          <>
            <ComposerCardTopRow trailing={trailing}>
              <PlacePicker
                onMore={() => setAdding('kinds')}
                onOpening={(opening) => void awaitPlace(opening)}
                onClone={(url) => addClone({ cloneUrl: url, name: nameOfCloneUrl(url), config: defaultValue })}
                onPick={(picked) => {
                  // A folder is staged with three fields of its record, and the id becomes
                  // resourceId. A repository instead gets a config with the default strategy for
                  // its working copy.
                  if (picked.kind === 'folder') {
                    const { id: resourceId, path, name } = picked.resource
                    addFolder({ resourceId, path, name })
                  } else {
                    changeStaged((before) => stageRepo(before, configOfAddedRepo(picked, defaultValue)))
                  }
                  // Picking took the focus into the menu; the person goes on writing at once.
                  focus()
                }}
              />
              <ItemTabs onOpen={setAdding} />
            </ComposerCardTopRow>
            <StagedResourceChips
              staged={staged}
              prompt={text}
              unreadPastes={pastes.unread}
              onChangeRepo={(chipId, value, cause) =>
                changeStaged((before) => changeStagedRepo(before, chipId, value, cause))
              }
              onChangeClone={(clone) =>
                changeStaged((before) => ({
                  ...before,
                  pendingClones: before.pendingClones.map((each) => (each.cloneUrl === clone.cloneUrl ? clone : each)),
                }))
              }
              onRemove={(key) => remove([key])}
              onRemoveSource={() => changeStaged(({ sourceSession: _source, ...before }) => before)}
              restoreFocus={focus}
            />
          </>
        }
        options={
          <span data-agent-choice="" className={styles.agent}>
            <LaunchAgentSettings {...picker} />
          </span>
        }
      >
        <TrustAskPopover
          ask={trust.ask}
          onDismiss={trust.dismiss}
          onTrusted={() => {
            // Calls start and not submit, which would put the question again if the lists of this
            // render still hold the places as untrusted.
            trust.dismiss()
            start()
          }}
        >
          <Button
            variant="primary"
            size="sm"
            aria-label={t('taskComposer.start')}
            aria-disabled={!agents}
            loading={launch.isPending || isAwaited}
            onClick={() => composer.current?.send()}
          >
            <HideFromStage at={3}>{t('taskComposer.start')}</HideFromStage>
            <ShowFromStage at={3}>
              <ArrowUp aria-hidden className={iconClass()} />
            </ShowFromStage>
          </Button>
        </TrustAskPopover>
      </PromptComposer>
      {error && <p role="alert">{error.message}</p>}
      {launch.error && <p role="alert">{launch.error.message}</p>}
      {isAgentMissing && (
        <div data-agent-missing="">{agent ? <MissingAgent key={agent.id} agent={agent} /> : <NoAgentNotice />}</div>
      )}
      {adding && (
        <AddResourceDialog
          mode="collect"
          initialCategory={adding}
          onClose={() => setAdding(null)}
          collect={{
            staged: stagedAsResources(staged),
            onRemoveStaged: remove,
            onDescribeStaged() {},
            // Links are told apart by url, and one that is staged already keeps its place and
            // details: with A staged, adding A and B gives A, B.
            onAddLinks: (links) =>
              changeStaged((before) => ({
                ...before,
                links: [...before.links, ...links.filter(({ url }) => !before.links.some((link) => link.url === url))],
              })),
            onAddWorktree: (config, origin) => changeStaged((before) => stageRepo(before, config, origin)),
            onAddPendingClone: addClone,
            onAddFolder: addFolder,
            stagedSlots: new Set(staged.repos.flatMap(({ config }) => repoPlaceKey(config) ?? [])),
            stagedRepoIds: new Set(staged.repos.map(({ config }) => config.repoId)),
          }}
        />
      )}
    </div>
  )
}

/**
 * The Record type demands an entry for each tab but 'scratch', so a new tab fails to compile until
 * it has a category here.
 */
const categoryOfTab: Record<Exclude<LauncherTab, 'scratch'>, AddedCategory> = { issues: 'issue', prs: 'pr' }
/**
 * Their order is the order of the buttons. The literal types make each category fit both the
 * translation key and the dialog.
 */
const itemTabs = [
  { category: 'issue', icon: CircleDot },
  { category: 'pr', icon: GitPullRequest },
] as const

/** A task often begins with an issue or a pull request. */
function ItemTabs({ onOpen }: { onOpen: (category: AddedCategory) => void }) {
  const t = useTranslation()
  return itemTabs.map(({ category, icon: Icon }) => (
    <Button key={category} variant="quiet" size="sm" onClick={() => onOpen(category)}>
      <Icon aria-hidden />
      {t(`taskDetail.addDialog.category.${category}`)}
    </Button>
  ))
}

/**
 * What start had settled at the moment of sending. Two types are taken from the parameters of
 * prepareLaunch, so they follow it when it changes.
 */
interface LaunchFacts {
  content: CompositionContent
  agent: Parameters<typeof prepareLaunch>[0]['agent']
  strategy: Parameters<typeof prepareLaunch>[0]['strategy']
  issuePrompt: string
}

/**
 * Runs the steps of a launch one after another. If preparing or handing over throws, the steps
 * after it are skipped, the composition isn't cleared and the error is shown below the prompt.
 */
function useLaunch({ composition, startedFrom, onLaunch, onLaunched }: NewTaskComposerProps) {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const access = useFileAccess()
  return useMutation({
    async mutationFn({ content: { staged }, agent, strategy, issuePrompt }: LaunchFacts) {
      const { prompt: draft } = composition
      // Read once before the first wait. This text is sent, and it is compared with the draft at
      // the end.
      const { text, attachments } = draft.read()
      // Taken before the upload, so that words written meanwhile don't get into the seed for a
      // retry.
      const written = composition.toSeed()
      const uploader = { ...createAttachmentUploader(client, access), attachLink: undefined }
      // A failed upload becomes null and ends the mutation quietly: launch.error stays empty, and
      // nothing is launched or cleared.
      const uploaded = await uploadPromptAttachments(attachments, { kind: 'staging' }, uploader).catch(() => null)
      // A toast has told why.
      if (!uploaded) return
      // A failed launch comes back with files that are there already.
      const seed = { ...written, attachments: uploaded.updated }
      // Renamed because both lists are needed: the uploaded files go into the launch, while the
      // attachments as they were read say what to clear from the draft.
      const { attachments: files } = uploaded
      const task = { staged, text, issuePrompt, attachments: files, agent, strategy, startedFrom, seed }
      const launch = await prepareLaunch(task, { client, queryClient })
      // Waited for, since a rejection here must keep the composer filled.
      await onLaunch(launch)
      // Done after the handover, so places of a failed launch aren't remembered.
      rememberRepositories(staged.repos.map(({ config }) => config.repoId))
      // Whoever has gone on writing has the next task before them.
      if (draft.read().text === text) composition.clear({ attachments, staged })
      // Saves the emptied state before onLaunched runs, because the page that follows may read
      // what was stored.
      await composition.save()
      onLaunched?.(launch)
    },
  })
}

/** What an agent is told about a staged issue unless the person writes something: the first action for issues. */
function useIssuePrompt({ links }: StagedResources): string {
  // Both settings are read before the early return, as hooks must run on every render.
  const { value: stored } = useAppSetting(actionsSettingKey)
  const { value: preferred } = useAppSetting(preferredActionKeys.issue)
  // A staged pull request alone gives no prompt; at least one link has to be an issue.
  if (!links.some(({ kind }) => kind === 'issue')) return ''
  const actions = listActions(parseActionsSetting(stored)).filter(({ targets }) => targets.includes('issue'))
  // The preferred action takes part in the sorting, and the first one is used. Without any action
  // for issues the result is empty, and nothing is added to the text.
  return sortActions(actions, 'issue', preferred)[0]?.content ?? ''
}

/** Places that nobody has trusted are asked about before their code runs. */
function useTrustQuestion({ repos: staged, folders }: StagedResources) {
  const { data: repos = [] } = useRepositoryList()
  const { data: resources = [] } = useFsResources()
  // Null keeps the popover closed. Otherwise it holds the places found at the last send, not those
  // of the current render.
  const [ask, setAsk] = useState<UntrustedStagedLocations | null>(null)
  return {
    ask,
    dismiss: () => setAsk(null),
    /** False when there is nothing to ask. */
    asks(): boolean {
      const untrusted = untrustedStagedLocations({
        repoIds: staged.map(({ config }) => config.repoId),
        folders,
        repos,
        resources,
        displayNames: repoDisplayNames(repos),
      })
      // An empty result lets submit go on to start in the same call.
      if (untrusted.locations.length === 0) return false
      setAsk(untrusted)
      return true
    },
  }
}
