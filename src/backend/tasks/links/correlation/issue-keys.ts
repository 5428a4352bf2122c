/**
 * Finds issue keys in a branch's name by trying the whole name, then the part after its last
 * slash; in each, a tracker's key goes before a plain number.
 */
const kinds = 'feat|feature|fix|bugfix|hotfix|bug|chore|docs|refactor|task|issues?|gh'
const notProjects = `${kinds}|release|version|pr|pull|patch|step|part|phase|test|wip`

const prefixedPattern = new RegExp(`^(?:${kinds})[-_](.+)$`, 'i')
const keyPattern = new RegExp(`^(?!(?:${notProjects})-)([a-z][a-z\\d]{1,9})-(\\d{1,7})(?=$|[-_/])`, 'i')
const numberPattern = new RegExp(`^(?:(?:${kinds})[-_]?|#)?([1-9]\\d{0,6})(?=$|[-_])`, 'i')
const datePattern = /(?:^|\D)20\d\d[-_][01]\d(?!\d)/

const maxKeys = 3

/** The keys of issues in a branch's name: those of trackers, such as `WEB-12`, and plain numbers. */
export function candidateIssueKeys(name: string): string[] {
  const text = name.trim()
  const keys = [text, text.slice(text.lastIndexOf('/') + 1)].flatMap((candidate) => {
    // `feature-WEB-12` loses its prefix first; otherwise the name is tried as it stands.
    const key = keyPattern.exec(prefixedPattern.exec(candidate)?.[1] ?? '') ?? keyPattern.exec(candidate)
    if (key) return `${key[1]!.toUpperCase()}-${key[2]}`
    const number = numberPattern.exec(candidate)?.[1]
    return number && !datePattern.test(candidate) ? number : []
  })
  // Without a slash both candidates are the same text, so the key comes twice.
  return [...new Set(keys)].slice(0, maxKeys)
}
