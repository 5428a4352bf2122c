import type { RepositoryChange } from '#backend/git/cache/changes.ts'

/** Section header, as git compares it, to the section's lines. */
export type ConfigSections = ReadonlyMap<string, string>

export interface ConfigDifference {
  kinds: RepositoryChange[]
  /** Full refs; present when only the sections of these branches changed. */
  configBranches?: string[]
}

/** Good for comparing only. Nothing for a text that git would refuse, such as one that is half written. */
export function parseConfigSections(text: string): ConfigSections | undefined {
  const sections = new Map<string, string>()
  let header: string | undefined
  for (let line of text.replace(/^\uFEFF|\\\r?\n/g, '').split('\n')) {
    line = line.trim()
    if (line.startsWith('[')) {
      const [, name, subsection, rest = ''] = /^\[([\w.-]+)(?:\s+"((?:[^"\\]|\\.)*)")?\]\s*(.*)$/.exec(line) ?? []
      if (name === undefined) return undefined
      header = name.toLowerCase() + (subsection === undefined ? '' : `.${subsection.replace(/\\(.)/g, '$1')}`)
      line = rest
    }
    if (line === '' || /^[#;]/.test(line)) continue
    if (header === undefined) return undefined
    sections.set(header, `${sections.get(header) ?? ''}${line}\n`)
  }
  return sections
}

/** Nothing for a rewrite that changed nothing. */
export function diffConfig(before: ConfigSections, after: ConfigSections): ConfigDifference | undefined {
  const changed = [...new Set([...before.keys(), ...after.keys()])].filter(
    (name) => before.get(name) !== after.get(name),
  )
  if (changed.length === 0) return undefined
  if (changed.every((name) => name.startsWith('branch.'))) {
    return { kinds: ['config'], configBranches: changed.map((name) => name.replace('branch.', 'refs/heads/')) }
  }
  const touchesRemotes = changed.some((name) => /^(?:remotes?|url|include|includeif)(?:\.|$)/.test(name))
  return { kinds: touchesRemotes ? ['config', 'remotes'] : ['config'] }
}
