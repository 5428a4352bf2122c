/*
 * Reduces the statuses of the agents' programs, together with the ids of a run in this window, to
 * one state, and words that state twice: briefly for the chip and as a heading for the card.
 * `agentUpdateState` picks the kind, and the two label functions switch over it, so a new kind
 * needs a case in both.
 */
import { noticedUpdates, type AdapterUpdateStatus } from '#common/agents/installs.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** Which notice about newer versions of the agents' programs is shown. */
export type AgentUpdateState =
  | { kind: 'none' | 'updating' }
  | { kind: 'pending'; pending: readonly AdapterUpdateStatus[] }
  | { kind: 'failed'; adapterIds: readonly string[] }

/** An update that runs is told before others, and one that has failed before those that could be made. */
export function agentUpdateState(
  statuses: readonly AdapterUpdateStatus[],
  running: readonly string[],
): AgentUpdateState {
  // Both sources count: `running` knows this window's own run at once, while `upgrading` also
  // covers an update begun in another window.
  if (running.length > 0 || statuses.some(({ upgrading }) => upgrading)) return { kind: 'updating' }
  const told = noticedUpdates(statuses)
  // Only the first entry is looked at, and all entries are then listed as failed, so this relies
  // on how `noticedUpdates` orders and picks them.
  if (told[0]?.reason === 'upgrade-failed') {
    return { kind: 'failed', adapterIds: told.map(({ adapterId }) => adapterId) }
  }
  return told.length > 0 ? { kind: 'pending', pending: told } : { kind: 'none' }
}

type NameOf = (adapterId: string) => string

/**
 * Joins the names by the rules of the language, such as "a, b, and c" in English.
 */
const listNames = (t: Translator, ids: readonly string[], nameOf: NameOf): string =>
  new Intl.ListFormat(t.locale, { type: 'conjunction' }).format(ids.map(nameOf))

/**
 * The label is an empty string for `none`, so a caller can render it without a check.
 */
export function agentUpdateChipLabel(t: Translator, state: AgentUpdateState, nameOf: NameOf): string {
  switch (state.kind) {
    case 'none':
      return ''
    case 'updating':
      return t('agentUpdate.chip.updating')
    case 'pending': {
      const ids = state.pending.map(({ adapterId }) => adapterId)
      return t('agentUpdate.chip.pending', { names: listNames(t, ids, nameOf) })
    }
    case 'failed': {
      const names = listNames(t, state.adapterIds, nameOf)
      return state.adapterIds.length === 1
        ? t('agentUpdate.chip.failedOne', { name: names })
        : t('agentUpdate.chip.failedMany', { names })
    }
  }
}

export function agentUpdateCardTitle(t: Translator, state: AgentUpdateState, nameOf: NameOf): string | null {
  switch (state.kind) {
    case 'none':
      return null
    case 'updating':
      return t('agentUpdate.card.updating')
    case 'pending': {
      // `first` is checked too, because the type allows an empty list, which would fall to the
      // counted title.
      const [first, ...others] = state.pending
      return first && others.length === 0
        ? t('agentUpdate.card.titleOne', { name: nameOf(first.adapterId) })
        : t('agentUpdate.card.titleMany', { count: state.pending.length })
    }
    case 'failed': {
      const [first = '', ...others] = state.adapterIds
      return others.length === 0
        ? t('agentUpdate.card.failedOne', { name: nameOf(first) })
        : t('agentUpdate.card.failedMany', { count: state.adapterIds.length })
    }
  }
}
