/*
 * Holds the steps of adding a repository as a pure state machine, with the checks that go with
 * them. The path leads from 'source' through 'resolving' to 'card', or from 'source' to 'create',
 * and both end in 'submitting', which carries the step it came from. Requests and toasts are left
 * to the caller, who reports their results as events. `prefixProblem` serves both the field's
 * message and `canSubmitAddRepository`.
 */
import type { CloneTargetStatus, RepoSourceInspection } from '#common/repositories/catalog.ts'
import { findBranchInWayOfPrefix } from '#common/repositories/branch-prefix.ts'
import { isBranchPrefix } from '#contract/settings/texts.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { FieldMessage } from '#ui/components/inputs/field.tsx'

type FoundSource = Exclude<RepoSourceInspection, { kind: 'invalid' }>
type InvalidReason = Extract<RepoSourceInspection, { kind: 'invalid' }>['reason']

interface CardValues {
  name: string
  description: string
  /** The prefix for the branches of the repository's tasks. */
  prefix: string
}

/**
 * A null `error` stands for nothing to tell, which includes a source that was found to be empty.
 */
type SourceStep = { step: 'source'; source: string; error: InvalidReason | null }
type CreateStep = { step: 'create'; parentPath: string; folderName: string }
export type CardStep = {
  step: 'card'
  inspection: FoundSource
  values: CardValues
  /**
   * The setting as it was when the source was resolved. `ownPrefixOf` compares the edited prefix
   * with it at submit.
   */
  globalPrefix: string
  /**
   * Empty for a local folder, and for a clone whose field has been cleared.
   */
  cloneParent: string
}
export type AddRepositoryState =
  | SourceStep
  | CreateStep
  | { step: 'resolving'; source: string }
  | CardStep
  | { step: 'submitting'; from: CardStep | CreateStep }

export type AddRepositoryEvent =
  | { type: 'source-changed'; source: string }
  | { type: 'create-new' | 'resolve' | 'change-source' | 'submit' | 'submit-failed' }
  | { type: 'create-changed'; parentPath?: string; folderName?: string }
  | { type: 'resolved'; inspection: RepoSourceInspection; globalPrefix: string }
  | { type: 'card-changed'; patch: Partial<CardValues> }
  | { type: 'clone-parent-changed'; parentPath: string }

export const emptySource: AddRepositoryState = { step: 'source', source: '', error: null }

/**
 * The prefix starts out as the global one, so a card whose prefix nobody edits is stored with null
 * and goes on following the setting.
 */
function toCard(inspection: FoundSource, globalPrefix: string): CardStep {
  const { name, description } = inspection.facts
  return {
    step: 'card',
    inspection,
    values: { name, description: description ?? '', prefix: globalPrefix },
    globalPrefix,
    cloneParent: inspection.kind === 'clone' ? inspection.cloneParent : '',
  }
}

/** What doesn't apply to a step leaves it as it is. */
export function addRepositoryReducer(state: AddRepositoryState, event: AddRepositoryEvent): AddRepositoryState {
  switch (event.type) {
    case 'source-changed':
      // Accepted in every step: typing during a look leaves 'resolving', and an empty source leads
      // back from 'create'.
      return { step: 'source', source: event.source, error: null }
    case 'create-new':
      return { step: 'create', parentPath: '', folderName: '' }
    case 'create-changed': {
      // `type` is taken out so that it doesn't end up in the state. An event with only
      // `folderName` leaves `parentPath` as it was.
      const { type: _type, ...fields } = event
      return state.step === 'create' ? { ...state, ...fields } : state
    }
    case 'resolve':
      return state.step === 'source' && state.source ? { step: 'resolving', source: state.source } : state
    case 'resolved': {
      // The person has gone on typing, or to another step.
      if (state.step !== 'resolving') return state
      const { inspection, globalPrefix } = event
      if (inspection.kind !== 'invalid') return toCard(inspection, globalPrefix)
      // The text stays for correction. 'missing' is kept as the error, while 'empty' becomes null
      // and shows none.
      return { step: 'source', source: state.source, error: inspection.reason === 'empty' ? null : inspection.reason }
    }
    case 'change-source': {
      if (state.step !== 'card') return state
      // Goes back to the address or root path that the inspection gave, not to the text as typed.
      // What was edited on the card is dropped.
      const { inspection } = state
      return {
        step: 'source',
        source: inspection.kind === 'clone' ? inspection.url : inspection.rootPath,
        error: null,
      }
    }
    case 'card-changed':
      return state.step === 'card' ? { ...state, values: { ...state.values, ...event.patch } } : state
    case 'clone-parent-changed':
      return state.step === 'card' ? { ...state, cloneParent: event.parentPath } : state
    case 'submit':
      // Keeps the whole step, so that 'submit-failed' can return it unchanged. A second 'submit'
      // finds neither step and does nothing.
      return state.step === 'card' || state.step === 'create' ? { step: 'submitting', from: state } : state
    case 'submit-failed':
      return state.step === 'submitting' ? state.from : state
  }
}

/** What the repository keeps of its own. Null follows the setting for all, whatever that becomes; an empty one stands for none. */
export const ownPrefixOf = (text: string, globalPrefix: string): string | null =>
  text.trim() === globalPrefix.trim() ? null : text.trim()

/** Why the branches of tasks can't begin like that; undefined when they can. */
export function prefixProblem(prefix: string, branchNames: readonly string[]): { inWay?: string } | undefined {
  const text = prefix.trim()
  if (text === '') return undefined
  // An empty object means that the text can't be a prefix at all, so there is no branch to name.
  if (!isBranchPrefix(text)) return {}
  // With the branches 'main' and 'ana', the prefix 'ana/' is refused, since git can't hold a
  // branch 'ana' beside one called 'ana/something'.
  const inWay = findBranchInWayOfPrefix(branchNames, text)
  return inWay === undefined ? undefined : { inWay }
}

export function canSubmitAddRepository(
  state: AddRepositoryState,
  { cloneTarget }: { cloneTarget: CloneTargetStatus | undefined },
): boolean {
  switch (state.step) {
    case 'source':
      // The same condition under which the reducer accepts 'resolve'.
      return state.source !== ''
    case 'create':
      return state.folderName.trim() !== ''
    case 'card': {
      const { inspection, values } = state
      if (inspection.kind === 'local' && inspection.alreadyTracked) return false
      // An undefined target doesn't block. It means a local folder, or a clone whose target hasn't
      // been answered yet.
      if (cloneTarget?.status === 'conflict' || cloneTarget?.status === 'tracked') return false
      return prefixProblem(values.prefix, inspection.facts.branchNames) === undefined
    }
    default:
      // 'resolving' and 'submitting' end here, so nothing can be submitted twice.
      return false
  }
}

/** Below the folder that a clone goes to. */
export function cloneTargetNotice(
  t: Translator,
  { cloneTarget, folderName }: { cloneTarget: CloneTargetStatus | undefined; folderName: string },
): { help?: string; message?: FieldMessage } {
  // Without an answer the last case applies, so the field says that the folder will be created
  // until something else is known.
  switch (cloneTarget?.status) {
    case 'adopt':
      return { help: t('repo.clone.adopt') }
    case 'tracked':
      return { message: { tone: 'warning', text: t('repo.clone.tracked') } }
    case 'conflict': {
      const isOther = cloneTarget.reason === 'different-repo'
      return {
        message: { tone: 'error', text: t(isOther ? 'repo.clone.conflictDifferent' : 'repo.clone.conflictNotEmpty') },
      }
    }
    default:
      return { help: t('repo.clone.willCreate', { name: folderName }) }
  }
}
