/*
 * Works out how a repository words its commit subjects and branch names, and renders that as text
 * for a prompt. `readConventions` gathers two kinds of evidence at once: configuration files in
 * the root, and the latest commits and refs. The `infer` functions then turn plain lists of
 * strings into a convention by counting shares, and the `render` functions turn a convention into
 * sentences. Declared tools outweigh the history: with one of them, the format is conventional
 * even if no subject follows it.
 */
import { join } from 'node:path'
import { parse as parseYaml } from 'yaml'
import { parseJson, recordOf, textsOf } from '#common/json/read.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { parseCommitRecords, readCommitLog, commitRecordFormat } from './commits.ts'

/** What a repository's files say of its commit messages. */
export interface ConventionSignals {
  /**
   * Also true for a commitlint configuration that is a program. It is never run; that it exists
   * counts, unless a declarative one has given types.
   */
  hasConventionalCommitsDep: boolean
  hasCommitizen: boolean
  /**
   * Left out when empty, so that `??` in `inferCommitConvention` falls back to the types found in
   * the history.
   */
  commitlintTypes?: string[]
  gitMessageTemplate?: string
}

export interface CommitConvention {
  format: 'conventional-commits' | 'plain' | 'unknown'
  prefixes?: string[]
  scopeStyle?: 'parenthesized' | 'none'
  casing?: 'capitalized' | 'lowercase'
  /**
   * An example of a reference, `#123` or `ABC-123`, not an expression to match with.
   */
  issueRefPattern?: string
  samples: string[]
}

export interface BranchConvention {
  format: 'prefixed' | 'issue-number' | 'plain' | 'unknown'
  prefixes?: string[]
  separator?: '/' | '-'
  samples: string[]
}

export interface Conventions {
  /** For prompts. */
  promptFragment: string
  branches: BranchConvention
}

const recentCommits = 50
/**
 * Counts refs before duplicates are merged: a branch that is both here and on a remote takes two
 * places.
 */
const recentBranches = 100
const sampleCount = 5

export async function readConventions(git: SyncGitPort, root: string): Promise<Conventions> {
  const refs = ['for-each-ref', '--sort=-committerdate', `--count=${recentBranches}`, '--format=%(refname)']
  const [signals, log, listed] = await Promise.all([
    detectConventionSignals(root),
    readCommitLog(git, { format: commitRecordFormat, noMerges: true, limit: recentCommits, range: 'HEAD' }),
    git.exec([...refs, 'refs/heads/', 'refs/remotes/']),
  ])
  // `refs/heads/feat/x` and `refs/remotes/origin/feat/x` both become `feat/x`, which the `Set`
  // then counts once. The filter drops the `HEAD` of a remote and the empty text that is left when
  // there are no refs.
  const names = listed.split('\n').map((ref) => ref.replace(/^refs\/(?:heads|remotes\/[^/]+)\//, ''))
  const branches = inferBranchConvention([...new Set(names)].filter((name) => name && name !== 'HEAD'))
  const subjects = parseCommitRecords(log).map(({ message }) => message.split('\n', 1)[0]!)
  const template = signals.gitMessageTemplate
  const promptFragment = [
    'Commit messages:',
    renderCommitConvention(inferCommitConvention(subjects, signals)),
    ...(template ? [`The template for messages:\n${template}\n`] : []),
    'Branch names:',
    renderBranchConvention(branches),
  ].join('\n')
  return { promptFragment, branches }
}

export async function detectConventionSignals(root: string): Promise<ConventionSignals> {
  // A file that can't be read, for whatever reason, counts as absent.
  const read = (name: string) => readOutsideText(join(root, name)).catch(() => undefined)
  // Stops at the first file that can be read, even an empty one. The order of the names is their
  // precedence.
  const firstOf = async (names: readonly string[]) => {
    for (const name of names) {
      const text = await read(name)
      if (text !== undefined) return text
    }
    return undefined
  }
  const manifest = recordOf(parseJson((await read('package.json')) ?? ''))
  const dependencies = { ...recordOf(manifest?.dependencies), ...recordOf(manifest?.devDependencies) }
  const declared = await firstOf(['.commitlintrc.json', '.commitlintrc.yml', '.commitlintrc.yaml'])
  const commitlintTypes = declared === undefined ? [] : readDeclaredTypes(declared)
  const program = await firstOf(['commitlint.config.js', 'commitlint.config.cjs', 'commitlint.config.mjs'])
  const gitMessageTemplate = (await read('.gitmessage'))?.trim()
  return {
    hasConventionalCommitsDep:
      '@commitlint/config-conventional' in dependencies || (program !== undefined && commitlintTypes.length === 0),
    hasCommitizen: 'commitizen' in dependencies || recordOf(manifest?.config)?.commitizen !== undefined,
    ...(commitlintTypes.length > 0 && { commitlintTypes }),
    ...(gitMessageTemplate && { gitMessageTemplate }),
  }
}

/** A rule is a list of its level, when it applies, and its value. JSON is YAML too. */
function readDeclaredTypes(text: string): string[] {
  try {
    // From `[2, 'always', ['feat', 'fix']]` this takes the last element, the list of types.
    const rule = recordOf(recordOf(parseYaml(text))?.rules)?.['type-enum']
    return Array.isArray(rule) ? textsOf(rule[2]) : []
  } catch {
    // Text that doesn't parse counts as a file without the rule, so a broken configuration doesn't
    // stop the planning.
    return []
  }
}

/**
 * `feat(api)!: Add x` gives the type `feat` and the scope `(api)`, parentheses included. The blank
 * after the colon is required, and `Fix: x` matches too, as case is ignored.
 */
const conventionalSubject = /^([a-z][\w-]*)(\([^)]+\))?!?: /i

export function inferCommitConvention(
  subjects: readonly string[],
  { hasConventionalCommitsDep, hasCommitizen, commitlintTypes }: ConventionSignals,
): CommitConvention {
  const isDeclared = hasConventionalCommitsDep || hasCommitizen
  // Without subjects there are no shares to compare, so only the declared tools decide.
  if (subjects.length === 0)
    return { format: isDeclared ? 'conventional-commits' : 'unknown', prefixes: commitlintTypes, samples: [] }

  const matches = subjects.flatMap((subject) => {
    const [, type, scope] = conventionalSubject.exec(subject) ?? []
    return type ? [{ subject, type: type.toLowerCase(), scope }] : []
  })
  // Needs more than 60 %: of 10 subjects, 7 have to match, and 6 are not enough.
  const isConventional = isDeclared || matches.length > subjects.length * 0.6
  const titles = subjects.map((subject) => subject.replace(conventionalSubject, ''))
  const capitalized = titles.filter((title) => /^\p{Lu}/u.test(title)).length
  // The first pattern found in more than 30 % of the subjects wins, so `#123` goes before
  // `ABC-123` where both are frequent.
  const issueRefPattern = ['#123', 'ABC-123'].find((pattern) => {
    const reference = pattern === '#123' ? /#\d+/ : /\b[A-Z][A-Z0-9]+-\d+\b/
    return subjects.filter((subject) => reference.test(subject)).length > subjects.length * 0.3
  })
  // A tie counts as lower case: 2 capitalised titles of 4 are not more than half.
  const shared = {
    casing: capitalized > titles.length / 2 ? ('capitalized' as const) : ('lowercase' as const),
    ...(issueRefPattern && { issueRefPattern }),
  }
  if (!isConventional) return { format: 'plain', ...shared, samples: subjects.slice(0, sampleCount) }

  // One subject of each type goes first, so that the few samples show as many types as they can.
  const ofEachType = [...Map.groupBy(matches, ({ type }) => type).values()].map(([first]) => first!.subject)
  return {
    format: 'conventional-commits',
    prefixes: commitlintTypes ?? [...new Set(matches.map(({ type }) => type))].toSorted(),
    scopeStyle: matches.filter(({ scope }) => scope).length > matches.length * 0.3 ? 'parenthesized' : 'none',
    ...shared,
    samples: [...new Set([...ofEachType, ...subjects])].slice(0, sampleCount),
  }
}

export function inferBranchConvention(names: readonly string[]): BranchConvention {
  if (names.length === 0) return { format: 'unknown', samples: [] }
  // Something has to follow the slash. Deeper names go by their first part: `feat/ui/menu` belongs
  // to `feat`.
  const prefixed = names.filter((name) => /^[^/]+\/./.test(name))
  if (prefixed.length > names.length / 2) {
    const byPrefix = Map.groupBy(prefixed, (name) => name.split('/', 1)[0]!)
    const samples = [...new Set([...Array.from(byPrefix.values(), ([first]) => first!), ...prefixed])]
    return {
      format: 'prefixed',
      prefixes: [...byPrefix.keys()].toSorted(),
      separator: '/',
      samples: samples.slice(0, sampleCount),
    }
  }
  const samples = names.slice(0, sampleCount)
  // `42-fix` and `ABC-42_fix` count as numbered, `v2-fix` does not.
  const numbered = names.filter((name) => /^(?:[A-Za-z]+-)?\d+[-_]/.test(name))
  if (numbered.length > names.length / 2) return { format: 'issue-number', separator: '-', samples }
  // One or two names are too few to call a habit. They still come along as samples.
  return { format: names.length >= 3 ? 'plain' : 'unknown', samples }
}

const sampleLines = (heading: string, samples: readonly string[]) =>
  samples.length > 0 ? [heading, ...samples.map((sample) => `- ${sample}`)] : []

/**
 * Drops the lines whose condition did not hold, which arrive as false, undefined or an empty
 * string.
 */
const toText = (lines: readonly (string | false | undefined)[]) => `${lines.filter(Boolean).join('\n')}\n`

export function renderCommitConvention({
  format,
  prefixes = [],
  scopeStyle,
  casing,
  issueRefPattern,
  samples,
}: CommitConvention): string {
  if (format === 'unknown' && samples.length === 0)
    return toText(['No clear convention was detected. Write clear, concise messages.'])
  const form =
    scopeStyle === 'parenthesized' ? '"type(scope): description", with the scope in parentheses' : '"type: description"'
  return toText([
    format === 'conventional-commits'
      ? `Messages follow the Conventional Commits format: ${form}.`
      : 'Messages are plain English.',
    format === 'conventional-commits' && prefixes.length > 0 && `Allowed types: ${prefixes.join(', ')}.`,
    casing && `The first word after any prefix is ${casing === 'capitalized' ? 'capitalised' : 'in lower case'}.`,
    issueRefPattern && `Issues are often referenced as ${issueRefPattern}.`,
    ...sampleLines('Example subject lines:', samples),
  ])
}

export function renderBranchConvention({ format, prefixes = [], separator = '/', samples }: BranchConvention): string {
  if (format === 'unknown' && samples.length === 0)
    return toText(['No clear convention was detected. Use descriptive kebab-case names.'])
  // `unknown` needs a form too, since one or two names are passed on with samples and so get past
  // the check above.
  const forms = {
    prefixed: `Names have the form type${separator}kebab-case-slug.`,
    'issue-number': 'Names start with an issue number, followed by a kebab-case description.',
    plain: 'Names are descriptive and in kebab-case.',
    unknown: 'Names are descriptive and in kebab-case.',
  }
  return toText([
    forms[format],
    format === 'prefixed' && prefixes.length > 0 && `Common prefixes: ${prefixes.join(', ')}.`,
    ...sampleLines('Examples:', samples),
  ])
}
