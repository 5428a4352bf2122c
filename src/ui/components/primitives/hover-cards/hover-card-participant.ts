/*
 * Ties the controller of one card to the coordinator that knows the others. The coordinator
 * shortens the opening delay, can veto a hover and hears when the card opens; through the
 * participant it can in turn close this card. Participant and controller refer to each other,
 * which works because their functions run only after both exist.
 */
import type { RefObject } from 'react'
import {
  createHoverCardController,
  type HoverCardController,
  type HoverCardControllerOptions,
} from './hover-card-controller.ts'
import type { HoverCardCoordinator, HoverCardParticipant } from './hover-card-coordinator.ts'

export interface HoverCardParticipantOptions extends Omit<HoverCardControllerOptions, 'suppressOpen'> {
  coordinator: HoverCardCoordinator
  group?(): unknown
  holds?(): boolean
}

export interface CoordinatedHoverCard {
  controller: HoverCardController
  participant: HoverCardParticipant
  /** Whether another card closed this one, not its own user. @uncalled */
  displaced(): boolean
  bindElements(anchor: RefObject<Element | null>, content: RefObject<Element | null>): void
}

/** A card that knows of the others. */
export function createHoverCardParticipant(options: HoverCardParticipantOptions): CoordinatedHoverCard {
  const { coordinator } = options
  // Set when the card is closed through its participant, and cleared when it next opens.
  let isDisplaced = false
  let anchor: RefObject<Element | null> = { current: null }
  let content: RefObject<Element | null> = { current: null }

  const participant: HoverCardParticipant = {
    phase: () => controller.state.phase,
    closeTransient() {
      // A pinned card stays, and so does a closed one that is still waiting to open.
      if (controller.state.phase !== 'transient') return
      isDisplaced = true
      controller.dispatch({ type: 'close' })
    },
    anchor: () => anchor.current,
    contains: (node) => node !== null && (content.current?.contains(node) ?? false),
    group: () => options.group?.(),
    holds: () => options.holds?.() ?? false,
    close() {
      // Set before the dispatch, so that `onChange` already finds the right answer in
      // `displaced()`.
      if (controller.state.phase !== 'closed') isDisplaced = true
      // Of a closed card this ends the wait before it opens.
      controller.dispatch({ type: 'close' })
    },
  }

  const controller = createHoverCardController({
    delays() {
      const delays = options.delays()
      // Read when a wait starts: with another card peeking, an opening delay of 300 becomes 0. The
      // closing delay stays as given.
      return { ...delays, open: coordinator.openDelay(participant, delays.open) }
    },
    // Asked at the end of the wait, so a card that was pinned in the meantime counts too.
    suppressOpen: () => !coordinator.mayPeek(participant),
    onChange(next, previous, event) {
      // Going from a peek to pinned is no new opening, so the other cards aren't told again.
      if (previous.phase === 'closed' && next.phase !== 'closed') {
        isDisplaced = false
        coordinator.opened(participant)
      }
      // Comes after the coordinator, so the others have already been asked to give way when the
      // owner hears of the opening.
      options.onChange(next, previous, event)
    },
  })

  return {
    controller,
    participant,
    displaced: () => isDisplaced,
    bindElements(anchorRef, contentRef) {
      anchor = anchorRef
      content = contentRef
    },
  }
}
