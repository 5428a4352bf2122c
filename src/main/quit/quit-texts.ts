/*
 * Turns counts of work into the title, message, detail and button labels of the quit question.
 * describeWork makes a message and a detail for each kind of work that is present.
 * buildQuitAllConfirmation arranges these under a list of the other profiles, or hands over to
 * buildQuitConfirmation when there are none. The functions keep no state, and the translator
 * supplies the wording.
 */
import type { Translator } from '#contract/messages/translator.ts'

/** What a quit would disturb in this profile. */
export interface QuitCounts {
  sessions: number
  /** Otherwise the agents of these sessions run on. */
  endsSessions?: boolean
  /** Terminals with a busy program. */
  terminals: number
  unsavedWindows?: number
  /** Sessions that the quit will end, where several profiles quit. */
  endingSessions?: number
}

export interface QuitTexts {
  title: string
  message: string
  detail: string
  confirmLabel: string
  cancelLabel: string
}

/** Tells for each kind of work that there is how much of it, and what quitting does to it. */
function describeWork({ sessions, endsSessions, terminals, unsavedWindows = 0 }: QuitCounts, t: Translator) {
  // A count of 0 gives undefined, which later drops out of the text. The detail has its own key
  // for exactly 1, while the message gets the count itself.
  const describe = (kind: 'activeSessions' | 'busyTerminals' | 'unsavedWindows', count: number) =>
    count > 0
      ? {
          message: t(`quit.${kind}.message`, { count }),
          detail: t(`quit.${kind}.detail${count === 1 ? 'One' : 'Other'}`),
        }
      : undefined
  const working = describe('activeSessions', sessions)
  const end = t(`quit.activeSessions.end${sessions === 1 ? 'One' : 'Other'}`)
  // Only the detail changes when the sessions end: the message with their number stays the same.
  const agents = working && endsSessions ? { ...working, detail: end } : working
  const unsaved = describe('unsavedWindows', unsavedWindows)
  return { agents, programs: describe('busyTerminals', terminals), unsaved }
}

const inOne = (work: { message: string; detail: string } | undefined) => work && `${work.message} ${work.detail}`

export function buildQuitConfirmation(counts: QuitCounts, appName: string, t: Translator): QuitTexts {
  const { agents, programs, unsaved } = describeWork(counts, t)
  // The first kind present supplies the message, so unsaved work adds just its detail when it
  // stands alone. Behind agents or programs it needs its own message too: 2 sessions and 1 unsaved
  // window give the agents' detail, then "1 window has unsaved changes. Quitting discards them."
  const details = [agents?.detail, programs?.detail, agents || programs ? inOne(unsaved) : unsaved?.detail]
  return {
    title: t('quit.title', { appName }),
    message: (agents ?? programs ?? unsaved)?.message ?? t('quit.busyTerminals.message', { count: 0 }),
    detail: details.filter(Boolean).join(' '),
    confirmLabel: t('quit.confirm', { appName }),
    cancelLabel: t('common.cancel'),
  }
}

export function buildQuitAllConfirmation(
  counts: QuitCounts,
  otherProfileNames: readonly string[],
  appName: string,
  t: Translator,
  forUpdate: boolean,
): QuitTexts {
  const count = otherProfileNames.length
  // Without other profiles forUpdate has no effect on the text.
  if (count === 0) return buildQuitConfirmation(counts, appName, t)
  const { endingSessions = 0 } = counts
  const { agents, programs, unsaved } = describeWork(counts, t)
  // False at 0, which the filter below removes and which also selects the plain confirm label.
  const ending = endingSessions > 0 && t('quitAll.endingSessions', { count: endingSessions })
  const here = [ending, inOne(agents), inOne(programs), inOne(unsaved)].filter(Boolean)
  // The locale decides the joining word and commas: A and B become "A and B" in English.
  const names = new Intl.ListFormat(t.locale, { type: 'conjunction' }).format(otherProfileNames)
  return {
    title: t('quitAll.title'),
    message: t('quitAll.message', { count, names }),
    detail: [
      t(forUpdate ? 'quitAll.detailUpdate' : 'quitAll.detail', { count }),
      ...(here.length > 0 ? ['', t('quitAll.thisProfile'), ...here] : []),
    ].join('\n'),
    confirmLabel: t(ending ? 'quitAll.endConfirm' : 'quitAll.confirm'),
    cancelLabel: t('common.cancel'),
  }
}
