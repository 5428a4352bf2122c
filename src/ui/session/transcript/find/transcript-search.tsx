/*
 * Connects the find bar with history outside the loaded rows. Earlier pages come from the given
 * source or the live session, while a second search through the session finds matches elsewhere.
 * Those are sorted by sequence number into a group before and a group after the loaded part, and
 * each group that isn't empty becomes a button to its nearest match.
 */
import { useDeferredValue, useState } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSessionTranscriptSearch, useTranscriptSearchOpened } from '#ui/work/tasks/session-matches.ts'
import { useHeldEarlierPages } from '../pages/held-pages.ts'
import { seqInEpoch, type HistoryTarget } from '../stream/history/anchored-view.ts'
import type { TranscriptViewModel } from '../stream/stream-state.ts'
import { useSessionPages, type EarlierPagesSource } from '../stream/use-history-pages.ts'
import { FindBar, type FindBarProps, type JumpButton } from './find-bar.tsx'

interface TranscriptSearchProps extends Omit<FindBarProps, 'jumps' | 'earlier'> {
  sessionId: string
  transcript: Pick<TranscriptViewModel, 'baseSeq' | 'epoch' | 'anchored'>
  /** The pages of a transcript that isn't the session's live one. */
  pages?: EarlierPagesSource | undefined
  /** Loads the history around a match that isn't loaded. */
  openAt?: ((anchor: HistoryTarget, query: string) => Promise<void>) | undefined
}

/** The find bar, with the number of matches in history that isn't loaded. */
export function TranscriptSearch({ sessionId, transcript, pages, openAt, ...bar }: TranscriptSearchProps) {
  const { baseSeq } = transcript
  useTranscriptSearchOpened()
  // Called even when `pages` is given, since hooks can't be conditional; `pages` then takes
  // precedence, and the search for jumps is turned off.
  const livePages = useSessionPages(sessionId, baseSeq)
  const { hasEarlier, isLoading, error, loadAllEarlier } = useHeldEarlierPages(pages ?? livePages)
  const jumps = useJumps({ sessionId, transcript, isLive: !pages, query: bar.query, openAt })
  const earlier = { isThere: hasEarlier, isLoading, hasFailed: error !== null, onLoad: () => void loadAllEarlier() }
  return <FindBar {...bar} jumps={jumps} earlier={earlier} />
}

interface JumpsOptions extends Pick<TranscriptSearchProps, 'sessionId' | 'transcript' | 'openAt'> {
  isLive: boolean
  query: string
}

/** The buttons that lead to matches before and after the loaded messages. */
function useJumps({ sessionId, transcript, isLive, query, openAt }: JumpsOptions): JumpButton[] {
  const t = useTranslation()
  const { baseSeq, epoch, anchored } = transcript
  const [busy, setBusy] = useState<JumpButton['id'] | null>(null)
  // Jumps are needed only where rows can be missing: up to `baseSeq`, or around an anchored part.
  const isPartLoaded = baseSeq > 0 || anchored !== null
  // The deferred query keeps typing responsive, so `found` can briefly belong to an earlier query.
  const found = useSessionTranscriptSearch(sessionId, useDeferredValue(query), isLive && isPartLoaded)
  if (!found || !openAt) return []

  const places = found.anchors
    .flatMap((anchor) => {
      // Anchors without a sequence number in this epoch are dropped, because they can't be
      // compared with the bounds below.
      const seq = anchor.kind === 'acp' ? seqInEpoch(anchor, epoch) : null
      return seq === null ? [] : [{ seq, anchor: anchor as HistoryTarget }]
    })
    .toSorted((one, other) => one.seq - other.seq)
  // With `baseSeq` 40 and `lastSeq` 90, matches at 12 and 40 are earlier, 95 is later, and 60 is
  // left out as already loaded.
  const earlier = places.filter(({ seq }) => seq <= baseSeq)
  const later = anchored ? places.filter(({ seq }) => seq > anchored.state.lastSeq) : []

  const button = (id: JumpButton['id'], group: typeof places, nearest: (typeof places)[number] | undefined) => {
    if (!nearest) return []
    const count = `${group.length.toLocaleString(t.locale)}${found.truncated ? '+' : ''}`
    const onJump = async () => {
      setBusy(id)
      await openAt(nearest.anchor, query)
      setBusy(null)
    }
    const label = t(id === 'earlier' ? 'chat.search.moreEarlier' : 'chat.search.moreLater', { count })
    return [{ id, label, busy: busy === id, onJump: () => void onJump() }]
  }
  // Both groups ascend, so the match nearest to the loaded part is the last earlier one and the
  // first later one: 40 and 95 in the example above.
  return [...button('earlier', earlier, earlier.at(-1)), ...button('later', later, later[0])]
}
