import type { AutolinkReference } from '#common/providers/autolink-references.ts'

/** A reference with its number filled in. */
export type AutolinkCandidate = AutolinkReference & { id: string }

const messagePatterns = new WeakMap<AutolinkReference, RegExp>()
const branchPatterns = new WeakMap<AutolinkReference, RegExp[]>()

const patternsWithoutPrefix = [
  /(?:feature|feat|fix|bug|bugfix|hotfix|issue|ticket)(?:[/\-_.]#?|#)(\d{2,})(?:[/\-_.]|$)/i,
  /[^\d/]{2}(\d{3,})/,
  // Only from the start of a run, or a long run of digits is searched again from each of them.
  /(?<!\d)(\d{3,})[^\d/]{2}/,
  /^(\d{3,})$/,
]

function toCandidate(reference: AutolinkReference, id: string): AutolinkCandidate {
  const fill = (template: string) => template.replaceAll('<num>', () => id)
  const { url, title, description } = reference
  return {
    ...reference,
    id,
    url: fill(url),
    title: title && fill(title),
    description: description && fill(description),
  }
}

function compileMessagePattern({ prefix, id, alphanumeric, ignoreCase }: AutolinkReference): RegExp {
  const number = id ? RegExp.escape(id) : alphanumeric ? '\\w+' : '\\d+'
  return new RegExp(`(?:^|[\\s([{])${RegExp.escape(prefix)}(${number})\\b`, ignoreCase && !id ? 'gi' : 'g')
}

/**
 * Patterns that find a reference in a branch name. It must not begin in the middle of a word: project AB has nothing to
 * do with the branch CAB-12.
 */
const compileBranchPatterns = ({ prefix }: AutolinkReference): RegExp[] =>
  prefix ? [new RegExp(`(?<![\\p{L}\\p{N}])${RegExp.escape(prefix)}(\\d+)(?:[/\\-_.]|$)`, 'iu')] : patternsWithoutPrefix

/** The references in a message: each number once, in the order of the text, and at most `limit`. */
export function matchMessageAutolinks(text: string, reference: AutolinkReference, limit: number): AutolinkCandidate[] {
  if (reference.referenceType === 'branch') return []
  const ids = new Set<string>()
  for (const [, id] of text.matchAll(messagePatterns.getOrInsertComputed(reference, compileMessagePattern))) {
    if (ids.add(id!).size >= limit) break
  }
  return [...ids].map((id) => toCandidate(reference, id))
}

/** The reference in a branch name. A branch is about one issue at most. */
export function matchBranchAutolinks(name: string, reference: AutolinkReference): AutolinkCandidate[] {
  if (reference.referenceType === 'commit' || reference.type === 'pullrequest') return []
  for (const pattern of branchPatterns.getOrInsertComputed(reference, compileBranchPatterns)) {
    const id = pattern.exec(name)?.[1]
    if (id) return [toCandidate(reference, id)]
  }
  return []
}
