import type { ScrollPosition } from '../rows/list/scroll-view.ts'
import type { TranscriptFileAnchor } from '../stream/jump-requests.ts'
import type { HistoryTarget } from '../stream/history/anchored-view.ts'

/** Where a person reads in a session. List, search, jumps and paging all read and write this, and nothing else knows it. */
export interface ReadingPlace {
  /** The conversation as it grows, a stretch of its older history, or a part of the agent program's own file. */
  stretch: { is: 'live' } | { is: 'history'; around: HistoryTarget } | { is: 'file'; at: TranscriptFileAnchor }
  /** `end` is followed only in the live stretch. Any other has an end that is a row like the others. */
  at: ScrollPosition
}

/** One for each pane and session, and one for each session that no pane shows. They outlive the page that shows them. */
export interface ReadingPlaces {
  read(key: string): ReadingPlace
  /** The person has scrolled, or was brought there: nothing moves. */
  isAt(key: string, at: ScrollPosition): void
  /** Somebody asked to see a place: the view goes there once, also when it opens only later. */
  goTo(key: string, place: ReadingPlace): void
  onGoTo(key: string, listener: (place: ReadingPlace) => void): () => void
  /** The session or its pane is gone for good. A page that is left is not. */
  forget(key: string): void
}
