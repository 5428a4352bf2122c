import type { ProgramStatusRecord } from '#common/terminal/program-status.ts'

export interface ProgramStatusFamily {
  /** What the program reports about itself. */
  root?: ProgramStatusRecord
  /** The status to show first. */
  headline: ProgramStatusRecord
  /** The part of the program's work that is active, when there is only one. */
  activeChild?: ProgramStatusRecord
  activeChildCount?: number
}

export interface ProgramStatusHeadline {
  headline: ProgramStatusRecord
  /** In milliseconds. */
  since: number | undefined
  /** In per cent. */
  progress: number | undefined
  detail: string | undefined
  /** How many more parts are active. */
  more: number
}

/** What an agent's program in a terminal reports about its work; null when there is nothing to show. */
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

/** The name of a part. The program itself has none, because its session is named already. */
const nameOf = ({ app, id }: ProgramStatusRecord) => (id === '' ? undefined : (readable(app) ?? id))
