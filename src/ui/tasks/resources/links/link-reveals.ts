import { createPageValue } from '#ui/foundation/page-value.ts'

interface LinkReveal {
  linkId: string
  /** The person has been led there. */
  seen: boolean
}

/** The link of each task that the person was led to last. */
export const linkReveals = createPageValue<ReadonlyMap<string, LinkReveal>>(new Map())

export const requestLinkReveal = (taskId: string, linkId: string): void =>
  linkReveals.set(new Map(linkReveals.read()).set(taskId, { linkId, seen: false }))

export function noteRevealSeen(taskId: string): void {
  const reveal = linkReveals.read().get(taskId)
  if (reveal && !reveal.seen) linkReveals.set(new Map(linkReveals.read()).set(taskId, { ...reveal, seen: true }))
}
