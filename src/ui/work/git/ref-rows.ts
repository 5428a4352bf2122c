/*
 * Builds the rows of two branch pickers as plain data, without React: one for the base or merge
 * target, one for the upstream. Base candidates first become `RefRow`s, sorted into groups, and
 * then list items with headings and a click handler. Upstream rows carry mark names instead of
 * translated text, so their caller translates them. In both, a chosen branch that no longer exists
 * comes first and is disabled.
 */
import type { BranchRecord } from '#common/git/branch-record.ts'
import type { BaseCandidate } from '#common/git/branch-sync.ts'
import type { MergeTargetState } from '#common/git/merge-targets.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** A merge target that exists, whether it was chosen or found by Orvane. */
export type KnownMergeTarget = Extract<MergeTargetState, { kind: 'known' }>

export interface RefRow {
  key: string
  ref: string
  /** Short remarks beside the branch's name. */
  marks: string[]
  disabled: boolean
  /** `missing`: the branch was chosen, and no longer exists. */
  group: 'missing' | 'remote' | 'local'
}

/** The key of the row for a chosen branch that no longer exists. No ref can have this name. */
export const missingRowKey = '__missing'

export function buildBaseCandidateRows(
  t: Translator,
  candidates: readonly BaseCandidate[],
  mergeTarget: KnownMergeTarget | undefined,
  allowLocal: boolean,
): RefRow[] {
  // With a known merge target, its own marks replace the one for the detected base. A branch that
  // was saved and is also the automatic target gets both marks, the saved one first.
  function marksOf({ ref, isDefault }: BaseCandidate): string[] {
    if (!mergeTarget) return isDefault ? [t('sync.update.basePicker.detectedBase')] : []
    return [
      ...(ref === mergeTarget.saved ? [t('mergeTarget.mark.saved')] : []),
      ...(ref === mergeTarget.automatic ? [t('mergeTarget.mark.automatic')] : []),
    ]
  }
  const rowsOf = (group: 'remote' | 'local'): RefRow[] =>
    candidates
      .filter(({ remote }) => remote === (group === 'remote'))
      .map((candidate) => ({
        key: candidate.ref,
        ref: candidate.ref,
        marks: marksOf(candidate),
        disabled: false,
        group,
      }))
  // The row carries the saved name for display, but `missingRowKey` as its key, so a caller that
  // wants it shown as selected must pass that key.
  const missing: RefRow[] =
    mergeTarget?.missing && mergeTarget.saved !== null
      ? [
          {
            key: missingRowKey,
            ref: mergeTarget.saved,
            marks: [t('mergeTarget.mark.notFound')],
            disabled: true,
            group: 'missing',
          },
        ]
      : []
  // `buildBaseCandidateItems` puts its groups in this same order: missing, remote, local. Within a
  // group the order of the candidates is kept.
  return [...missing, ...rowsOf('remote'), ...(allowLocal ? rowsOf('local') : [])]
}

export interface RefItem {
  key: string
  searchText: string
  ref: string
  marks: readonly string[]
  disabled: boolean
  onSelect: () => void
}

/** A list's heading, or something to choose. */
export type RefListItem = RefItem | { key: string; heading: string }

export function buildBaseCandidateItems(
  t: Translator,
  candidates: readonly BaseCandidate[],
  mergeTarget: KnownMergeTarget | undefined,
  allowLocal: boolean,
  onPick: (ref: string) => void,
): RefListItem[] {
  const rows = buildBaseCandidateRows(t, candidates, mergeTarget, allowLocal)
  const itemsOf = (group: RefRow['group']): RefItem[] =>
    rows
      .filter((row) => row.group === group)
      .map(({ key, ref, marks, disabled }) => ({
        key,
        searchText: ref,
        ref,
        marks,
        disabled,
        // Checks `disabled` itself, so a missing branch is not picked even if something calls the
        // handler directly.
        onSelect: () => !disabled && onPick(ref),
      }))
  const [missing, remote, local] = [itemsOf('missing'), itemsOf('remote'), itemsOf('local')]
  // Headings only help to tell two groups apart, so they are left out when either is empty, as
  // when local branches aren't allowed.
  if (remote.length === 0 || local.length === 0) return [...missing, ...remote, ...local]
  return [
    ...missing,
    { key: '__remote', heading: t('sync.update.basePicker.remoteGroup') },
    ...remote,
    { key: '__local', heading: t('sync.update.basePicker.localGroup') },
    ...local,
  ]
}

export interface UpstreamRow {
  ref: string
  marks: ('current' | 'same-name' | 'not-found')[]
  disabled: boolean
}

export function buildUpstreamCandidateRows(
  branches: readonly Pick<BranchRecord, 'name' | 'remote'>[],
  remotes: readonly string[],
  branch: string,
  upstream: string | null,
  upstreamMissing: boolean,
): UpstreamRow[] {
  // For the remotes `origin` and `fork` and the branch `topic`, these are `origin/topic` and
  // `fork/topic`.
  const sameName = new Set(remotes.map((remote) => `${remote}/${branch}`))
  // Null when the upstream exists or none is set, and then no row for a missing branch is added.
  const missing = upstreamMissing ? upstream : null
  // Local branches are dropped. So is the missing upstream, should the list still contain it,
  // because it gets its own row and `UpstreamPicker` uses the ref as the key.
  const refs = branches.flatMap(({ name, remote }) => (remote && name !== missing ? [name] : []))
  // Branches of the same name come first and otherwise the order is kept: for `topic`, the list
  // `origin/main`, `origin/topic` becomes `origin/topic`, `origin/main`.
  const rows = [...refs.filter((ref) => sameName.has(ref)), ...refs.filter((ref) => !sameName.has(ref))].map(
    (ref): UpstreamRow => ({
      ref,
      marks: [
        ...(ref === upstream ? (['current'] as const) : []),
        ...(sameName.has(ref) ? (['same-name'] as const) : []),
      ],
      disabled: false,
    }),
  )
  return missing === null ? rows : [{ ref: missing, marks: ['not-found'], disabled: true }, ...rows]
}
