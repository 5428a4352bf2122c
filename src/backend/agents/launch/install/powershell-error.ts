const categoryLine = /^\s*\+ CategoryInfo\s*:/
/**
 * The end of an error's category, such as `(System.Xml.XmlDocument:String) [Invoke-Expression],
 * CommandNotFoundException`.
 */
const categoryFacts = /\((.*?)(?::\w*)?\) \[.*?\],? *(\w+)/
/** The line that says where the error is: `At line:1 char:1`, in the language of that Windows. */
const locationLine = /^\S.*:\d+ \S+:\d+$/
/**
 * The first line of an error: the command that failed, and what it says, as in `irm : The remote name could not be
 * resolved`.
 */
const firstMessageLine = /^\S.* : \S/
const moreMessageLines = 3

/** What went wrong in a PowerShell script, from the lines that it printed; null when they tell of no error. */
export function powershellErrorMessage(lines: readonly string[]): string | null {
  const category = lines.findIndex((line) => categoryLine.test(line))
  if (category < 0) return null
  const isMark = (line: string) => line.trimStart().startsWith('+')

  // A narrow console breaks the line.
  const nextMark = lines.findIndex((line, at) => at > category && isMark(line))
  const facts = lines.slice(category, nextMark < 0 ? category + 2 : nextMark).map((line) => line.trim())
  const [, target = '', exception] = categoryFacts.exec(facts.join(' ')) ?? []
  // A server that answers with a page gives an object in place of a text, and its type's name is run as a command.
  if (exception === 'CommandNotFoundException' && /^System(?:\.\w+)+$/.test(target)) {
    return `the install script did not download (the server sent ${target} instead of a script). A proxy or network filter may be blocking it.`
  }

  let last = category - 1
  while (last >= 0 && isMark(lines[last]!)) last--
  if (last >= 0 && locationLine.test(lines[last]!.trim())) last--
  const candidates = [...Array(moreMessageLines + 1).keys()].map((up) => last - up)
  const first = candidates.find((at) => firstMessageLine.test(lines[at] ?? '')) ?? last
  const message = lines.slice(Math.max(first, 0), last + 1).map((line) => line.trim())
  return message.join(' ').trim() || null
}
