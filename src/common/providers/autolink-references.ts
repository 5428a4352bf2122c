/** Says how a prefix and a number in a commit message or branch name become a link. `<num>` stands for the number. */
export interface AutolinkReference {
  prefix: string
  url: string
  /** Fixes the number. */
  id?: string
  alphanumeric: boolean
  ignoreCase: boolean
  title?: string
  description?: string
  type?: 'issue' | 'pullrequest'
  descriptor?: AutolinkResource
  /** Absent when it serves both. */
  referenceType?: 'commit' | 'branch'
}

/** The site or workspace that a reference leads to. */
export interface AutolinkResource {
  id: string
  name: string
  url: string
}

/** The references of a project or team key. Messages must spell it as it is; branch names are mostly in lower case. */
export function buildAutolinkReferences(
  key: string,
  url: string,
  { id, name, url: address }: AutolinkResource,
): AutolinkReference[] {
  const prefix = `${key}-`
  const shared = {
    prefix,
    url,
    alphanumeric: false,
    title: `Open Issue ${prefix}<num> on ${name}`,
    description: `${name} Issue ${prefix}<num>`,
    type: 'issue',
    descriptor: { id, name, url: address },
  } as const
  return [
    { ...shared, ignoreCase: false, referenceType: 'commit' },
    { ...shared, ignoreCase: true, referenceType: 'branch' },
  ]
}
