/*
 * Compares analyses of the merged files with those of both sides to find three kinds of damage:
 * names that no longer resolve, names defined twice and new syntax errors. References are judged
 * through a table, built first, of the names known on either side. Broken references and syntax
 * errors that a side already had go to a separate list; definitions that it already repeated are
 * passed over.
 */
import type { Finding, Side } from '../conflicts/conflict.ts'
import type { AnalyzedFiles, FileAnalysis } from '../source/source-analysis.ts'
import { subtractBaseline } from './subtract-baseline.ts'

/** What a merge broke, told from the files before and after. */

export interface CheckedFindings {
  findings: Finding[]
  /** A side had them already. */
  preExisting: Finding[]
}

/**
 * Where a name was known before the merge. The line is one of that side's version, not of the
 * merged file; the file is set for a resolved reference with a known target.
 */
interface NameSite {
  side: Side
  line: number
  isCrossFile: boolean
  file?: string
}

/**
 * A path can't hold a NUL, so two different pairs can't give one key.
 */
const keyOf = (file: string, name: string) => `${file}\0${name}`

const definesName = ({ definitions, bindings }: FileAnalysis, name: string) =>
  definitions.some((definition) => definition.name === name) || bindings.some((binding) => binding.name === name)

function collectSites(ours: AnalyzedFiles, theirs: AnalyzedFiles): Map<string, NameSite> {
  const sites = new Map<string, NameSite>()
  const sides = [
    ['ours', ours],
    ['theirs', theirs],
  ] as const
  // The first entry for a key stays, so the order ranks the sources: definitions and bindings
  // before references, and ours before theirs. A name defined in the file itself is thus not
  // marked as cross-file by a later reference.
  for (const [side, files] of sides)
    for (const [file, { definitions, bindings }] of files)
      for (const { name, line } of [...definitions, ...bindings])
        sites.getOrInsert(keyOf(file, name), { side, line, isCrossFile: false })
  for (const [side, files] of sides)
    for (const [file, { references }] of files)
      for (const { name, line, resolved, target } of references)
        if (resolved)
          sites.getOrInsert(keyOf(file, name), { side, line, isCrossFile: target?.file !== file, file: target?.file })
  return sites
}

/** Names that meant something on a side, and mean nothing in the merged files. */
export function findBrokenReferences(
  ours: AnalyzedFiles,
  theirs: AnalyzedFiles,
  result: AnalyzedFiles,
): CheckedFindings {
  const sites = collectSites(ours, theirs)
  const findings: Finding[] = []
  const preExisting: Finding[] = []
  for (const [file, analysis] of result) {
    for (const { name, line, resolved } of analysis.references) {
      // A name that neither side knew in this file has no site and isn't reported: the merge can't
      // have broken it.
      const site = resolved || definesName(analysis, name) ? undefined : sites.get(keyOf(file, name))
      if (!site) continue
      // One side suffices: if the name resolved on ours but was already unresolved on theirs, the
      // finding is pre-existing.
      const wasBroken = [ours, theirs].some((side) => {
        const before = side.get(file)
        const isUnresolved = before?.references.some((reference) => reference.name === name && !reference.resolved)
        return before && isUnresolved && !definesName(before, name)
      })
      ;(wasBroken ? preExisting : findings).push({
        category: 'broken-reference',
        severity: 'error',
        tier: site.isCrossFile ? 'project' : 'file',
        location: { file, line, symbol: name },
        provenance: { side: site.side, line: site.line },
        ...(site.isCrossFile && site.file && { definitionFile: site.file }),
        message: `Reference "${name}" resolved before the merge (on ${site.side}) but no longer resolves.`,
      })
    }
  }
  return { findings, preExisting }
}

export function findDefinitionAndSyntaxIssues(
  result: AnalyzedFiles,
  baselines: readonly AnalyzedFiles[],
): CheckedFindings {
  const findings: Finding[] = []
  const preExisting: Finding[] = []
  for (const [file, { definitions }] of result) {
    const before = baselines.flatMap((baseline) => baseline.get(file) ?? [])
    const repeated = new Set(before.flatMap((analysis) => repeatedNames(analysis)))
    const firstLines = new Map<string, number>()
    for (const { name, line } of definitions) {
      const first = firstLines.get(name)
      if (first === undefined) firstLines.set(name, line)
      if (first === undefined || before.length === 0 || repeated.has(name)) continue
      findings.push({
        category: 'duplicate-definition',
        severity: 'warning',
        tier: 'file',
        location: { file, line, symbol: name },
        message: `Duplicate definition of "${name}" (also defined at line ${first}).`,
      })
    }
  }
  for (const [file, analysis] of result) {
    const before = baselines.flatMap((baseline) => baseline.get(file) ?? []).map((side) => syntaxFindings(file, side))
    // Matching goes by message and count, since lines move in a merge. One error on ours and three
    // alike in the result leave two kept.
    const { kept, preExisting: known } = subtractBaseline(
      syntaxFindings(file, analysis),
      before,
      ({ message }) => message,
    )
    // A grammar that can't read the file as it was says little about what it has become.
    const severity = before.some((errors) => errors.length > 0) ? 'warning' : 'error'
    // Overrides the severity from syntaxFindings for new errors alone; known ones keep theirs.
    findings.push(...kept.map((finding) => ({ ...finding, severity }) as const))
    preExisting.push(...known)
  }
  return { findings, preExisting }
}

const repeatedNames = ({ definitions }: FileAnalysis): string[] =>
  [...Map.groupBy(definitions, ({ name }) => name)].flatMap(([name, { length }]) => (length > 1 ? name : []))

const syntaxFindings = (file: string, { syntaxErrors }: FileAnalysis): Finding[] =>
  syntaxErrors.map(({ line, message }) => ({
    category: 'syntax-error',
    severity: 'error',
    tier: 'file',
    location: { file, line },
    message,
  }))
