import type { HoverCardPhase } from './hover-card-state.ts'

/** What the other cards of a page see of one. */
export interface HoverCardParticipant {
  phase(): HoverCardPhase
  closeTransient(): void
  /** The card's trigger. */
  anchor(): Element | null
  /** Whether the card's panel contains a node. */
  contains(node: Element | null): boolean
  /** Cards of one group close each other, pinned ones too. */
  group?(): unknown
  /** The card keeps its group: its siblings can't close it. */
  holds?(): boolean
  close?(): void
}

export interface HoverCardCoordinator {
  /** Answers the function that takes the card away again. */
  register(participant: HoverCardParticipant): () => void
  /** Whether a hover may open the card: not over another one that somebody pinned. */
  mayPeek(participant: HoverCardParticipant): boolean
  /** Who moves from one open card to the next doesn't wait again. */
  openDelay(participant: HoverCardParticipant, delay: number): number
  opened(participant: HoverCardParticipant): void
  /** Something else opened at `node` that takes the place of cards. */
  cardOpened(node: Element | null, group?: unknown): void
  mayOpenCard(node: Element | null, group?: unknown): boolean
}

export function createHoverCardCoordinator(): HoverCardCoordinator {
  const participants = new Set<HoverCardParticipant>()

  /** The cards around a card, in whose panels it stands, never give way to it. */
  const othersOf = (card: HoverCardParticipant) =>
    [...participants].filter((other) => other !== card && !other.contains(card.anchor()))

  const isClosableSibling = (card: HoverCardParticipant, group: unknown) =>
    isGroup(group) && card.group?.() === group && card.close !== undefined && !card.holds?.()

  return {
    register(participant) {
      participants.add(participant)
      return () => void participants.delete(participant)
    },
    mayPeek: (card) =>
      othersOf(card).every((other) => other.phase() !== 'pinned' || isClosableSibling(other, card.group?.())),
    openDelay: (card, delay) => (othersOf(card).some((other) => other.phase() === 'transient') ? 0 : delay),
    opened(card) {
      for (const other of othersOf(card)) {
        if (other.phase() === 'closed') continue
        if (isClosableSibling(other, card.group?.())) other.close?.()
        else if (card.phase() === 'transient') other.closeTransient()
      }
    },
    cardOpened(node, group) {
      for (const card of participants) {
        if (card.contains(node)) continue
        if (card.phase() === 'pinned' && isClosableSibling(card, group)) card.close?.()
        else card.closeTransient()
      }
    },
    mayOpenCard: (node, group) =>
      !isGroup(group) ||
      ![...participants].some(
        (card) => card.group?.() === group && card.phase() !== 'closed' && card.holds?.() && !card.contains(node),
      ),
  }
}

const isGroup = (group: unknown) => group !== undefined && group !== null

/** The hover cards of this page. */
export const pageHoverCards = createHoverCardCoordinator()
