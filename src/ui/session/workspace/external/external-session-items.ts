/** What a panel of conversations lists; other kinds are not shown in it. */
interface ListedConversation {
  kind: string
}

export const liveGroupId = '__external_live_group'
export const pastGroupId = '__external_past_group'

interface ExternalItemsOptions<Conversation, Item> {
  /** Each group says what it holds, even when there is but one. */
  headed?: boolean
  /** Only past conversations are asked for. */
  past?: boolean
  labels: { live: string; past: string }
  toHeader: (id: string, label: string) => Item
  toItem: (conversation: Conversation) => Item
  footer?: Item
}

/** Conversations that run now, then those that can be taken up again. */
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
