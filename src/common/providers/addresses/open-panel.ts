import { parseJson, recordOf, textOf } from '#common/json/read.ts'

const isNumber = (text: string | null | undefined): text is string => /^\d+$/.test(text ?? '')

/**
 * The item's own address. Boards, lists and other items show one over themselves, and name it behind their own address:
 * Azure DevOps by its number, GitHub as `owner|repository|number`, and GitLab in a record.
 */
export function leaveOpenPanel(url: URL): URL {
  const path = url.search === '' ? undefined : pathOfOpenItem(url)
  return path === undefined ? url : new URL(path, url)
}

function pathOfOpenItem({ pathname, searchParams }: URL): string | undefined {
  const [, project] = /^(.+?)\/_(?:boards|backlogs|sprints)\//.exec(pathname) ?? []
  const workItem = searchParams.get('workitem')
  if (project && isNumber(workItem)) return `${project}/_workitems/edit/${workItem}`

  const [owner, repo, issue] = searchParams.get('issue')?.split('|') ?? []
  if (owner && repo && isNumber(issue))
    return `/${encodeURIComponent(owner)}/${encodeURIComponent(repo)}/issues/${issue}`

  const { full_path: fullPath, iid } = readRecord(searchParams.get('show')) ?? {}
  const [place, number] = [textOf(fullPath), textOf(iid)]
  if (!place || !isNumber(number)) return undefined
  const ownPage = `/${place}/-/`
  // An installation may lie under a path of its host.
  const base = pathname.includes(ownPage) ? pathname.slice(0, pathname.indexOf(ownPage)) : ''
  return `${base}/${place.split('/').map(encodeURIComponent).join('/')}/-/work_items/${number}`
}

function readRecord(encoded: string | null) {
  try {
    return encoded ? recordOf(parseJson(atob(encoded))) : undefined
  } catch {
    // Other pages have a parameter of that name, too.
    return undefined
  }
}
