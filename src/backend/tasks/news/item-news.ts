/** Something that somebody did to a pull request or an issue, known by its id at the host: the same is never news twice. */
export interface NewsEvent {
  id: string
  kind: 'review' | 'check' | 'comment' | 'change'
  at: string
  by?: string
}

/** How much of an item's news somebody has been told. It begins when they ask, whether the host answers then or not. */
export interface NewsMark {
  since: string
  told: string[]
}

/** The one reader of news for holds, watches and automations. */
export interface ItemNews {
  begin(): NewsMark
  /** What has come since the mark, and the mark for the next time. Store both in one transaction. */
  since(item: { linkId: string }, mark: NewsMark): { events: NewsEvent[]; next: NewsMark }
}
