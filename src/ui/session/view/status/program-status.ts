import type { ProgramStatusRecord } from '#common/terminal/program-status.ts'

export interface ProgramStatusFamily {
  /** What the agent's program says of itself. */
  root?: ProgramStatusRecord
  /** The status that leads. */
  headline: ProgramStatusRecord
  /** The one active part of its work. */
  activeChild?: ProgramStatusRecord
  activeChildCount?: number
}

export interface ProgramStatusHeadline {
  headline: ProgramStatusRecord
  /** Milliseconds. */
  since: number | undefined
  /** Percent. */
  progress: number | undefined
  detail: string | undefined
  /** So many more parts are at work. */
  more: number
}

/** What an agent's program in a terminal tells of its work; null when that is nothing. */
export function programStatusHeadline(family: ProgramStatusFamily): ProgramStatusHeadline | null {
  const { activeChild, activeChildCount = 1, headline, root } = family
  const { msg, progress, state, title, updatedAt } = headline
  if (state === 'idle' && !readable(msg) && !readable(title) && progress === undefined) return null
  const hasProgress = state === 'working' || state === 'blocked'
  const about = (detail: string | undefined, more = 0): ProgramStatusHeadline => ({
    headline,
    since: Date.parse(updatedAt) || undefined,
    progress: hasProgress ? (root?.progress ?? progress) : undefined,
    detail,
    more,
  })

  if (state === 'blocked' || state === 'error') return about(readable(msg) ?? readable(title) ?? nameOf(headline))
  const own = readable(root?.msg) ?? readable(root?.title)
  if (own) return about(own)
  if (activeChild) {
    return about(readable(activeChild.title) ?? nameOf(activeChild), Math.max(0, activeChildCount - 1))
  }
  return about(headline.id === '' ? undefined : (readable(msg) ?? readable(title)))
}

const readable = (text: string | undefined) => text?.trim() || undefined

/** The program itself needs no name: its session has one. */
const nameOf = ({ app, id }: ProgramStatusRecord) => (id === '' ? undefined : (readable(app) ?? id))
