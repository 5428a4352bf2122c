/** A conversation in the panel; other kinds aren't shown there. */
interface ListedConversation {
  kind: string
}

export const liveGroupId = '__external_live_group'
export const pastGroupId = '__external_past_group'

interface ExternalItemsOptions<Conversation, Item> {
  /** Give each group a heading, even when there is only one. */
  headed?: boolean
  /** List only conversations that have ended. */
  past?: boolean
  labels: { live: string; past: string }
  toHeader: (id: string, label: string) => Item
  toItem: (conversation: Conversation) => Item
  footer?: Item
}

/** The running conversations, followed by those that can be continued. */
export function externalSessionItems<Conversation extends ListedConversation, Item>(
  conversations: readonly Conversation[],
  {
    headed = false,
    past: isPastOnly = false,
    labels,
    toHeader,
    toItem,
    footer,
  }: ExternalItemsOptions<Conversation, Item>,
): Item[] {
  const itemsOf = (kind: string) => conversations.filter((each) => each.kind === kind).map(toItem)
  const [live, past] = [itemsOf('session'), itemsOf('resumable-session')]
  const isHeaded = headed || (live.length > 0 && past.length > 0)
  const group = (id: string, label: string, items: Item[]) =>
    isHeaded && items.length > 0 ? [toHeader(id, label), ...items] : items
  return [
    ...group(liveGroupId, labels.live, live),
    ...group(pastGroupId, labels.past, past),
    ...(isPastOnly || footer === undefined ? [] : [footer]),
  ]
}
