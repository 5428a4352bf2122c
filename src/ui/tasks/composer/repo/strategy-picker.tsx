/*
 * Renders a popover in which a person searches the branches of a repository, picks one and sets
 * whether the task starts a new branch, uses an existing one or stays on the current one. The
 * caller owns the value: a choice goes out through `onChange` as a whole new value and shows once
 * it comes back as a prop. Picking a row also closes the popover, while a change of mode leaves it
 * open. A repository that is recorded as not trusted gets a button to trust it in place of the
 * list, and its branches and worktrees aren't read until then.
 */
import { FolderGit2 } from 'lucide-react'
import { useRef, useState, type ReactNode } from 'react'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { useTrustResourceFolders } from '#ui/changes/trust/use-trust-resource-folders.ts'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { matchesSearch } from '#ui/components/surfaces/command-list.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRepositoryList, useRepoWorktrees } from '#ui/work/tasks/places.ts'
import { useTasksForWorktree } from '#ui/work/tasks/task-worktrees.ts'
import type { RepoStrategyValue } from '#ui/work/composer/staged-resources.ts'
import { BranchList, type BranchListHandle } from './branch-list.tsx'
import { BranchNameField } from './branch-name-field.tsx'
import { branchNameState, useBranchNameSuggestion, usePrefixDroppedFor } from './branch-name.ts'
import styles from './branch-picker.module.css'
import { listPickableBranches, useBranchList, type PickableBranch } from '#ui/work/git/branch-reads.ts'
import { SlotPopover } from './occupancy-card.tsx'
import { handlePickerKey, skippedByPickerKeys } from './picker-keys.ts'
import { defaultStrategyValue, useWorkingCopyMode } from './strategy-value.ts'
import type { ChangeStrategyValue } from './use-auto-branch-pick.ts'
import { findBranchLock } from './use-branch-lock.ts'
import { useHoverIntent } from './use-hover-intent.ts'

export interface StrategyPickerProps {
  /**
   * The `id` finds the record in the repository list, and the `path` is what the branches are read
   * by.
   */
  repo: Pick<RepoRecord, 'id' | 'path'>
  value: RepoStrategyValue
  onChange: ChangeStrategyValue
  /** What the new branch is for. A name is thought of while somebody looks. */
  prompt?: string
  /** The issue or pull request that the task is for. */
  identifier?: string | undefined
  /** The button that opens it. */
  children: ReactNode
  /** Not offered where there is a way of its own to work in the folder as it is. */
  offersCurrent?: boolean
}

/** Chooses on which branch a task works in a repository, and what becomes of that branch. */
export function StrategyPicker({ children, ...picker }: StrategyPickerProps) {
  const t = useTranslation()
  // Held out here so that the content can close the popover itself, after a row is picked or the
  // form of the name is submitted.
  const [isOpen, setOpen] = useState(false)
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent aria-label={t('taskComposer.branches.label')}>
        <PickerContent {...picker} onClose={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  )
}

/**
 * The buttons of the picker. `pr-branch` has none of its own and counts as `branch`.
 */
type Mode = 'new-branch' | 'branch' | 'main'

function PickerContent({
  repo,
  value,
  onChange,
  prompt = '',
  identifier,
  offersCurrent = true,
  onClose,
}: Omit<StrategyPickerProps, 'children'> & { onClose: () => void }) {
  const t = useTranslation()
  const list = useRef<BranchListHandle>(null)
  const [query, setQuery] = useState('')
  // A repository that isn't in the list, or a list that is still loading, counts as trusted. The
  // button to trust it therefore doesn't flash up before the record is known.
  const isTrusted = useRepositoryList().data?.find(({ id }) => id === repo.id)?.trusted ?? true
  // The markup tests `records` first, so branches that were read stay on screen even if a later
  // read fails. After that come the missing trust, the error and the spinner, in this order.
  const { data: records, error, refetch } = useBranchList(repo.path, isTrusted)
  // Until the worktrees are read the list is empty: no row has a mark, and no branch counts as
  // checked out.
  const { data: worktrees = [] } = useRepoWorktrees(isTrusted ? repo : undefined)
  // One state for all rows, keyed by the name of the branch, so at most one mark is open at a
  // time.
  const details = useHoverIntent<string>()
  // The rows, the arrow to the picked one and Enter in the search field all work on this filtered
  // list, so their indexes agree.
  const branches = listPickableBranches(records ?? []).filter(({ name }) => matchesSearch(name, query))
  // On `main` no row is marked, since the task follows whatever is checked out.
  const picked = value.strategy === 'main' ? null : value.branch

  const [workingCopy] = useWorkingCopyMode()
  // Git has settled it where the branch is checked out already, which tells nothing about other branches.
  const isOwnChoice = value.strategy !== 'main' && !findBranchLock(picked, worktrees, records ?? [])
  const mode: Mode = value.strategy === 'pr-branch' ? 'branch' : value.strategy
  // Builds the value from nothing instead of spreading the old one, so what belonged to the former
  // choice falls away, such as `headRepo`, `baseBranch`, `baseRefOverride` and `forkedFrom`. The
  // typed name and `upstreamRemote` carry over only to a new branch.
  function choose(next: Mode, branch: string | null): void {
    if (next === 'main') return onChange({ strategy: 'main', branch: null, worktree: false, branchName: '' }, 'person')
    // Example: new tasks get a worktree by default, but `dev` is checked out in the main folder,
    // so `worktree` was forced to false. Choosing `trunk` next takes true from the default instead
    // of carrying the forced false along. Coming from `main`, whose value has it false as well,
    // works the same way.
    const worktree = isOwnChoice ? value.worktree : defaultStrategyValue(workingCopy).worktree
    const { branchName, upstreamRemote } = value
    const isNew = next === 'new-branch'
    const kept = isNew ? { branchName, ...(upstreamRemote && { upstreamRemote }) } : { branchName: '' }
    // The cause matters to `withStrategyValue`: it lets go of the pull request's fields for
    // `person` and keeps them for `automatic`.
    onChange({ strategy: next, branch, worktree, ...kept }, 'person')
  }
  function changeMode(next: Mode): void {
    // What is chosen already may hold more than its mode, such as the pull request that it came from.
    if (next === mode) return
    // A branch of the same name would be another one here.
    const branch = value.headRepo ? null : value.branch
    // Working on a branch needs one, so the current branch steps in where none is chosen. A new
    // branch can do with null, which the button shows as the default branch.
    choose(next, next === 'branch' ? (branch ?? currentOf(branches)) : branch)
  }
  function pick({ name }: PickableBranch): void {
    // Mode `main` takes no branch, so a row picked there becomes the base of a new branch.
    choose(mode === 'branch' ? 'branch' : 'new-branch', name)
    onClose()
  }
  // Where the current branch isn't offered but is the value, none of the buttons is pressed.
  const modes: readonly (readonly [Mode, string])[] = [
    ['new-branch', t('taskComposer.branches.modeNew')],
    ['branch', t('taskComposer.branches.modeBranch')],
    ...(offersCurrent ? [['main', t('taskComposer.branches.modeCurrent')] as const] : []),
  ]
  // The repository's own folder is left out, so a mark stands only for an additional worktree.
  const worktreeOf = (branch: string) => worktrees.find((each) => each.branch === branch && !each.isMainWorktree)

  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys come from the controls in it
    <div
      className={styles.picker}
      onKeyDown={(event) =>
        handlePickerKey(event, {
          count: branches.length,
          picked: branches.findIndex(({ name }) => name === picked),
          // There is no list to focus while the trust button, the error or the spinner takes its
          // place, and the call does nothing then. The `picked` index is -1 when no branch is
          // chosen or the search hides it.
          focusRow: (index) => list.current?.focusRow(index),
        })
      }
    >
      <Input
        size="sm"
        aria-label={t('taskComposer.branches.find')}
        placeholder={t('taskComposer.branches.find')}
        value={query}
        onChange={({ currentTarget }) => setQuery(currentTarget.value)}
        onKeyDown={(event) => {
          // Enter takes the topmost match. Without a match it picks nothing and the popover stays
          // open.
          if (event.key !== 'Enter' || !branches[0]) return
          event.preventDefault()
          pick(branches[0])
        }}
      />
      {records ? (
        <BranchList
          ref={list}
          branches={branches}
          picked={picked}
          onPick={pick}
          open={details.openItem}
          onOpenRowScrolledAway={details.close}
          renderTrailing={({ name }) =>
            worktreeOf(name) && (
              <WorktreeMark
                path={worktreeOf(name)!.path}
                worktreeId={worktreeOf(name)!.id}
                open={details.openItem === name}
                onEnter={() => details.enter(name)}
                onLeave={details.leave}
              />
            )
          }
        />
      ) : !isTrusted ? (
        <TrustForBranches repoId={repo.id} />
      ) : error ? (
        <div role="alert" className={styles.note}>
          <p>{t('taskComposer.branches.failed')}</p>
          <p>{error.message}</p>
          <Button size="xs" onClick={() => void refetch()}>
            {t('changesOverlay.retry')}
          </Button>
        </div>
      ) : (
        <LoadingStatus label={t('common.loading')} />
      )}
      {records && branches.length === 0 && <p className={styles.note}>{t('taskComposer.branches.empty')}</p>}
      <div role="group" aria-label={t('taskComposer.branches.mode')} className={styles.modes}>
        {modes.map(([each, label]) => (
          <Button key={each} variant="ghost" size="xs" aria-pressed={mode === each} onClick={() => changeMode(each)}>
            {label}
          </Button>
        ))}
      </div>
      {value.strategy === 'new-branch' && (
        <NewBranchName
          repoId={repo.id}
          value={value}
          prompt={prompt}
          identifier={identifier}
          branchNames={(records ?? []).flatMap(({ name, remote }) => (remote ? [] : name))}
          onChange={onChange}
          onDone={onClose}
        />
      )}
    </div>
  )
}

/** Git runs only in repositories that the person trusts. */
function TrustForBranches({ repoId }: { repoId: string }) {
  const t = useTranslation()
  // The callback can be empty: `PickerContent` reads `trusted` from the repository list and puts
  // the branches here once that has changed.
  const { trust, state } = useTrustResourceFolders([{ kind: 'repo', id: repoId }], () => {})
  return (
    <div className={styles.note}>
      <p>{t('taskComposer.branches.untrusted')}</p>
      {state === 'failed' && <p role="alert">{t('taskComposer.trust.failed')}</p>}
      <Button size="xs" loading={state === 'trusting'} onClick={trust}>
        {t('taskComposer.trust.trust')}
      </Button>
    </div>
  )
}

/**
 * Null where no branch in the given list is the current one, which includes an empty list.
 */
const currentOf = (branches: readonly PickableBranch[]) => branches.find(({ current }) => current)?.name ?? null

interface NewBranchNameProps {
  repoId: string
  value: RepoStrategyValue
  prompt: string
  identifier: string | undefined
  /**
   * Local branches only, taken from the unfiltered records, so the search doesn't change them.
   * Empty until the records are read.
   */
  branchNames: readonly string[]
  onChange: ChangeStrategyValue
  onDone: () => void
}

/**
 * Keeps two copies of the name: `text` is what was typed to the letter, and `value.branchName` is
 * what the caller made of it. The state under the field comes from the second. `text` starts from
 * the value on mount and follows only the typing after that.
 */
function NewBranchName({ repoId, value, prompt, identifier, branchNames, onChange, onDone }: NewBranchNameProps) {
  const repo = useRepositoryList().data?.find(({ id }) => id === repoId)
  // A place keeps the name without the space that stands at its end before the next word.
  const [text, setText] = useState(value.branchName)
  // A suggestion is wanted only while no name is given. Emptying the field turns it on again.
  const enabled = value.branchName === ''
  const suggested = useBranchNameSuggestion({ repoId, prompt, identifier, enabled })
  const prefixDroppedFor = usePrefixDroppedFor(repo, branchNames)
  // A typed name wins over a suggestion: ` my fix ` with the suggestion `other` gives `my-fix`.
  const state = branchNameState({ edited: value.branchName, placeholder: undefined, prefixDroppedFor, ...suggested })
  return (
    <form
      onSubmit={(event) => {
        // Enter would otherwise make the browser submit the form and load the page again. Nothing
        // has to be saved at this point, because each edit has gone to `onChange` already.
        event.preventDefault()
        onDone()
      }}
    >
      <BranchNameField
        text={text}
        state={state}
        branchNames={branchNames}
        onChange={(branchName) => {
          setText(branchName)
          // Spreads the value, unlike `choose`, so that typing a name leaves the base branch and
          // the worktree as they are.
          onChange({ ...value, branchName }, 'person')
        }}
      />
    </form>
  )
}

interface WorktreeMarkProps {
  path: string
  worktreeId: string
  open: boolean
  onEnter: () => void
  onLeave: () => void
}

/** The branch is checked out in a worktree. Whoever rests on the mark sees which task works there. */
function WorktreeMark({ path, worktreeId, open, onEnter, onLeave }: WorktreeMarkProps) {
  const t = useTranslation()
  // Without an id until the mark is open, so that a long list doesn't look up the tasks of each
  // marked row.
  const { data: users = [] } = useTasksForWorktree(open ? worktreeId : undefined)
  // Only the first task is named, even if several share the worktree. Without a task `slot` is
  // undefined, and the path shows as the plain `title` of the mark instead.
  const slot = users[0] && {
    taskName: users[0].taskName,
    ownTask: false,
    body: t('taskComposer.occupancy.shared'),
    meta: path,
  }
  return (
    <SlotPopover open={open} slot={slot}>
      <span {...skippedByPickerKeys} title={slot ? undefined : path} onPointerEnter={onEnter} onPointerLeave={onLeave}>
        <FolderGit2 aria-hidden className={iconClass('sm')} />
      </span>
    </SlotPopover>
  )
}
