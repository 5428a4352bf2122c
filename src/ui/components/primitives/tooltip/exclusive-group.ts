/** A tooltip of a group in which at most one thing is open. */
export interface GroupMember {
  dismiss(): void
  /** The trigger of the hover card that the tooltip stands in, if it does. */
  anchor(): Element | null
  /** Whether that hover card's panel contains a node. */
  contains(node: Element | null): boolean
}

export interface ExclusiveGroup {
  /** Answers the function that leaves the group. */
  join(member: GroupMember): () => void
  /** Closes the others, but for those of a hover card around the one that `member` stands in. */
  tipOpened(member: GroupMember, cardTrigger: Element | null): void
  /** A hover card opened at `trigger`, so the group's open tip closes. */
  cardOpened(trigger: Element | null): void
}

export function createExclusiveGroup(): ExclusiveGroup {
  const members = new Set<GroupMember>()
  const dismissOthers = (opened: GroupMember | undefined, trigger: Element | null) => {
    for (const member of members) if (member !== opened && !member.contains(trigger)) member.dismiss()
  }
  return {
    join(member) {
      members.add(member)
      return () => void members.delete(member)
    },
    tipOpened: dismissOthers,
    cardOpened: (trigger) => dismissOthers(undefined, trigger),
  }
}
